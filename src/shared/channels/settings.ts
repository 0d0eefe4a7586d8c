import { z } from 'zod';
import { panelPlacesSchema } from '../panels/panelPlaces.ts';
import { appearanceSchema, workedOwnThemeSchema } from '../records/appearance.ts';
import { dictationSchema } from '../records/dictation.ts';
import { savedKeymapReadSchema, savedKeymapSchema } from '../records/keymap.ts';
import { layoutSchema } from '../records/layout.ts';
import { SETTINGS_SECTION_NAMES } from '../records/settingsSections.ts';
import {
  SHARING_ANSWERS,
  SHARING_SWITCHES,
  sharingPreviewSchema,
  sharingViewSchema,
} from '../records/sharing.ts';
import { summaryPointSchema, summaryPointViewSchema } from '../records/summaryPoint.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import {
  homeChange,
  homeRead,
  type PushDeclarations,
  type RequestDeclarations,
  viewsChange,
  viewsRead,
} from './declaration.ts';

const crewGroupingSchema = z.strictObject({ grouping: z.enum(['project', 'computer']) });
const switchOnly = z.tuple([z.boolean()]);

/** Whether panels that aren't the app's own may run, and why not where the captain didn't choose so. */
const panelsSwitchSchema = z.object({ enabled: z.boolean(), offReason: z.string().nullable() });

/** Everything that the windows draw themselves with; pushed whole after every write. */
export const shellPreferencesSchema = z.object({
  appearance: appearanceSchema,
  layout: layoutSchema,
  panels: panelsSwitchSchema,
});
export type ShellPreferences = z.infer<typeof shellPreferencesSchema>;

export const settingsRequests = {
  'amx:shell:preferences': { request: noArguments, response: shellPreferencesSchema, ...viewsRead },
  'amx:settings:appearance:get': { request: noArguments, response: appearanceSchema, ...viewsRead },
  'amx:settings:appearance:set': {
    request: z.tuple([appearanceSchema.strict()]),
    response: appearanceSchema,
    ...viewsChange,
  },
  'amx:settings:own-themes:get': {
    request: noArguments,
    response: z.object({ themes: z.array(workedOwnThemeSchema) }),
    ...viewsRead,
  },
  'amx:settings:layout:get': { request: noArguments, response: layoutSchema, ...viewsRead },
  'amx:settings:layout:set': {
    request: z.tuple([layoutSchema.strict()]),
    response: layoutSchema,
    ...viewsChange,
  },
  'amx:settings:panel-places:get': { request: noArguments, response: panelPlacesSchema, ...viewsRead },
  /** The keys of this computer's window, which no other computer's window shares. */
  'amx:settings:keys:get': { request: noArguments, response: savedKeymapReadSchema, ...homeRead },
  'amx:settings:keys:set': {
    request: z.tuple([savedKeymapSchema.strict()]),
    response: savedKeymapReadSchema,
    ...homeChange,
  },
  /** The reminders that this computer's window keeps as its own; null while no window answers. */
  'amx:settings:key-reminders:get': {
    request: noArguments,
    response: z.object({ on: z.boolean() }).nullable(),
    ...homeRead,
  },
  'amx:settings:key-reminders:set': {
    request: switchOnly,
    response: z.object({ on: z.boolean() }),
    ...homeChange,
  },
  /** A window answers "amx:settings:key-reminders" with what holds in it now. */
  'amx:settings:key-reminders:answer': {
    request: z.tuple([idSchema, z.boolean()]),
    response: okSchema,
    ...homeChange,
  },
  /** Opens Settings in the window at a section, and there at a project by its task key. */
  'amx:settings:show': {
    request: z.tuple([z.enum(SETTINGS_SECTION_NAMES), z.string().max(200).nullish()]),
    response: okSchema,
    ...viewsChange,
  },
  'amx:settings:crew-grouping:get': { request: noArguments, response: crewGroupingSchema, ...viewsRead },
  'amx:settings:crew-grouping:set': {
    request: z.tuple([crewGroupingSchema]),
    response: crewGroupingSchema,
    ...viewsChange,
  },
  /** Whether a task asks before it spends more than the usual limit. */
  'amx:settings:cost-limit:get': { request: noArguments, response: z.boolean(), ...viewsRead },
  'amx:settings:cost-limit:set': { request: switchOnly, response: z.boolean(), ...viewsChange },
  'amx:settings:dictation:get': { request: noArguments, response: dictationSchema, ...viewsRead },
  'amx:settings:dictation:set': {
    request: z.tuple([dictationSchema.strict()]),
    response: dictationSchema,
    ...viewsChange,
  },
  'amx:settings:notifications:get': { request: noArguments, response: z.boolean(), ...viewsRead },
  'amx:settings:notifications:set': { request: switchOnly, response: z.boolean(), ...viewsChange },
  'amx:settings:panels:get': { request: noArguments, response: panelsSwitchSchema, ...viewsRead },
  'amx:settings:panels:set': { request: switchOnly, response: panelsSwitchSchema, ...viewsChange },
  'amx:settings:personal-resources:get': { request: noArguments, response: z.boolean(), ...viewsRead },
  'amx:settings:personal-resources:set': { request: switchOnly, response: z.boolean(), ...viewsChange },
  'amx:settings:sharing:get': { request: noArguments, response: sharingViewSchema, ...viewsRead },
  'amx:settings:sharing:set': {
    request: z.tuple([z.enum(SHARING_SWITCHES), z.boolean()]),
    response: sharingViewSchema,
    ...viewsChange,
  },
  /** Exactly what would leave the computer. */
  'amx:settings:sharing:preview': { request: noArguments, response: sharingPreviewSchema, ...viewsRead },
  /** The person was told what diagnostics are. */
  'amx:settings:sharing:viewed': {
    request: z.tuple([z.literal('diagnostics')]),
    response: sharingViewSchema,
    ...viewsChange,
  },
  'amx:settings:sharing:answer': {
    request: z.tuple([z.enum(SHARING_ANSWERS)]),
    response: sharingViewSchema,
    ...viewsChange,
  },
  'amx:settings:summary-point:get': { request: noArguments, response: summaryPointViewSchema, ...viewsRead },
  'amx:settings:summary-point:set': {
    request: z.tuple([summaryPointSchema]),
    response: summaryPointViewSchema,
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;

export const settingsPushes = {
  'amx:shell:preferences': { payload: shellPreferencesSchema, surface: 'core' },
  'amx:settings:sharing': { payload: sharingViewSchema, surface: 'core' },
  'amx:settings:dictation': { payload: dictationSchema, surface: 'core' },
  /** Asks this computer's windows for their key reminders, or has them changed first. */
  'amx:settings:key-reminders': {
    payload: z.object({ id: z.string(), set: z.boolean().optional() }),
    surface: 'core',
  },
} as const satisfies PushDeclarations;
