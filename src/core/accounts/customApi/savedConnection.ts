import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import {
  type CustomApiModel,
  customApiInputSchema,
  customFileConnectionSchema,
} from '../../../shared/records/customApi.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { customModelProofMatches } from '../../pi/customApi/modelCheck.ts';

const FILE = 'connection.json';

const savedConnectionSchema = z.object({
  /** What the person approved, with the credential. */
  input: customApiInputSchema,
  /** By model. */
  proofs: z.record(
    z.string(),
    z.object({ profile: z.string(), fingerprint: z.string(), readsPictures: z.boolean() }),
  ),
  /** What the person's connection file said of it when it was last followed. */
  definition: customFileConnectionSchema.shape.definition,
  /** The file says something else now that the person has to approve, or nothing: until then nothing is sent. */
  held: z.enum(['changed', 'missing']).optional(),
});
export type SavedConnection = z.infer<typeof savedConnectionSchema>;

/** Throws for one that is missing or can't be read. */
export function readConnection(dir: string): SavedConnection {
  return savedConnectionSchema.parse(JSON.parse(readFileSync(join(dir, FILE), 'utf8')));
}

export function writeConnection(dir: string, connection: SavedConnection): void {
  writeOwnerOnlyFile(join(dir, FILE), `${JSON.stringify(connection, null, 2)}\n`);
}

/** Whether a model passed its check over the connection as it is now. */
export function isChecked({ input, proofs }: SavedConnection, model: CustomApiModel): boolean {
  return customModelProofMatches({ ...input, model }, proofs[model.id]);
}

/** Whether its models are offered for work. */
export function isUsable(connection: SavedConnection): boolean {
  const { held, input } = connection;
  return held === undefined && input.models.every((model) => isChecked(connection, model));
}
