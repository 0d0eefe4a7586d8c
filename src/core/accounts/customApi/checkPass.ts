import type { CustomApiFailureCategory } from '../../../shared/customApiFailure.ts';
import type { CustomApiModel } from '../../../shared/records/customApi.ts';
import { CustomApiError } from '../../pi/customApi/customApiError.ts';
import { type CustomModelProof, checkCustomApiModel } from '../../pi/customApi/modelCheck.ts';
import { isChecked, type SavedConnection } from './savedConnection.ts';

export interface PassOptions {
  /** All models, unless some are named. */
  readonly only?: readonly string[] | undefined;
  readonly signal: AbortSignal;
  /** Keeps a proof before the next model is checked. */
  readonly prove: (modelId: string, proof: CustomModelProof) => void;
}

/** Why a model's last check failed, by model. */
export type CheckFailures = ReadonlyMap<string, CustomApiFailureCategory>;

/**
 * Checks a connection's models in their order, those that are proven already for free, and ends at the first that fails.
 * Rejects with the signal's reason when it is called off, and then proves nothing more.
 */
export async function checkPass(
  connection: SavedConnection,
  { only, signal, prove }: PassOptions,
): Promise<CheckFailures> {
  const isWanted = (model: CustomApiModel) => only === undefined || only.includes(model.id);
  for (const model of connection.input.models) {
    if (!isWanted(model) || isChecked(connection, model)) continue;
    try {
      const proof = await checkCustomApiModel({ ...connection.input, model }, signal);
      signal.throwIfAborted();
      prove(model.id, proof);
    } catch (error) {
      signal.throwIfAborted();
      return new Map([[model.id, error instanceof CustomApiError ? error.category : 'malformed']]);
    }
  }
  return new Map();
}
