import type { ModelRequest } from '../../../test/standins/modelServer.ts';
import { atMost, type Figure } from '../../figures.ts';

/** What a model reads before the first word of its work: its system prompt and its tools. Whoever must raise it says why. */
export function promptFigure(name: string, request: ModelRequest | undefined, limit: number): Figure {
  if (!request) throw new Error('the model was asked nothing');
  return atMost(name, request.system.length + JSON.stringify(request.body.tools).length, 'characters', limit);
}
