import { z } from 'zod';
import { ForgeError } from '../failures.ts';
import type { ForgeWorkflows } from '../forge.ts';
import type { BitbucketClient } from './bitbucketClient.ts';

/** A pipeline that somebody follows is among the newest. */
const NEWEST = 100;

const pipelineSchema = z.object({
  build_number: z.number(),
  state: z.object({ name: z.string(), result: z.object({ name: z.string() }).nullish() }),
  target: z.object({ commit: z.object({ hash: z.string() }).nullish() }).nullish(),
});
const pipelinesSchema = z.object({ values: z.array(pipelineSchema) });

/** How Bitbucket's pipelines stand, by the numbers that people know them by; its API finds one by its uuid alone. */
export function bitbucketRuns(client: BitbucketClient, path: string): Pick<ForgeWorkflows, 'run'> {
  return {
    async run(runId) {
      const newest = { path: `${path}/pipelines?sort=-created_on&pagelen=${NEWEST}` };
      const { values } = await client.read(newest, pipelinesSchema);
      const pipeline = values.find(({ build_number }) => build_number === runId);
      if (pipeline === undefined)
        throw new ForgeError('not-found', `Bitbucket has no newer pipeline ${runId}`);
      const { state, target } = pipeline;
      return {
        id: runId,
        name: `Pipeline ${runId}`,
        state: (state.result?.name ?? state.name).toLowerCase(),
        headSha: target?.commit?.hash ?? '',
        link: null,
        jobs: [],
      };
    },
  };
}
