/*
 * Declares the tool with which a crewmate has its panel placed and hears what came of it; the
 * delegate does the work.
 */
import { z } from 'zod';
import { crewmateTool } from './crewmateTool.ts';
import { optionalText } from './fields.ts';

export const PLACE_PANEL_TOOL = crewmateTool({
  name: 'place_panel',
  label: 'Place panel',
  description:
    "Puts the panel that you built or changed on its rail in the user's window, and tells what the window makes of it, what doesn't build and what the lint finds. Mend that and call it again.",
  parameters: z.object({
    id: optionalText.describe(
      "The panel's folder. Leave it out for whatever you changed since your last turn.",
    ),
  }),
  // A blank id becomes undefined, which stands for whatever changed since the last turn.
  bind: ({ onPlacePanel }) => onPlacePanel && (({ id }, call) => onPlacePanel(id, call)),
});
