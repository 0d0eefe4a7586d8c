import type { PanelAnswer } from '../../../../shared/panels/contract.ts';
import type { PanelActionId, PanelActionInput } from '../../../../shared/panels/panelActions.ts';
import { frameBridge } from './bridge.ts';

/** Rewords or removes a standing direction in the captain's name, on their press. Only the app's Knowledge panel can. */
export async function changeDirection(
  change: PanelActionInput<'knowledge.changeDirection'>,
): Promise<PanelAnswer> {
  return Object(await frameBridge().action('knowledge.changeDirection' satisfies PanelActionId, change));
}
