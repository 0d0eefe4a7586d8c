import { computerResourcesViewSchema } from '../records/resources.ts';
import { noArguments } from './common.ts';
import { type RequestDeclarations, viewsRead } from './declaration.ts';

export const computerRequests = {
  /** What the crew's computers do now. They are looked at only while somebody asks. */
  'amx:computers:resources': { request: noArguments, response: computerResourcesViewSchema, ...viewsRead },
} as const satisfies RequestDeclarations;
