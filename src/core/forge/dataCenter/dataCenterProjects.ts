/*
 * Reads repositories through one client and turns each answer into a ForgeProject whose clone
 * address is built from the server address held beside that client.
 */
import type { ForgeProject } from '../../../shared/forge/forgeKinds.ts';
import type { ProjectListing } from '../listings/listPagedProjects.ts';
import { readList } from '../readList.ts';
import { unlessNotFound } from '../unlessNotFound.ts';
import type { DataCenterClient } from './dataCenterClient.ts';
import { API, forgeProjectOf, pathOf, projectKeyOf, projectSchema } from './dataCenterRecords.ts';

/** The projects that a sign-in to a Data Center server was given a part in. */
export class DataCenterProjects {
  readonly #client: DataCenterClient;
  readonly #serverUrl: string;

  constructor(client: DataCenterClient, serverUrl: string) {
    this.#client = client;
    this.#serverUrl = serverUrl;
  }

  async list(): Promise<ProjectListing> {
    const path = `${API}/repos?permission=REPO_READ`;
    const { items, complete } = await readList(this.#client, path, projectSchema);
    return { projects: items.map((project) => forgeProjectOf(project, this.#serverUrl)), complete };
  }

  async find(fullName: string): Promise<ForgeProject | null> {
    // A name without a slash leaves `name` empty, and parts past the second are dropped. From
    // "acme/Web", projectKeyOf makes the key "ACME" and the slug "web", while a personal key such
    // as "~Ann" goes to lower case.
    const [owner = '', name = ''] = fullName.split('/');
    const path = pathOf(projectKeyOf(owner, name));
    const found = await unlessNotFound(this.#client.read({ path }, projectSchema));
    return found ? forgeProjectOf(found, this.#serverUrl) : null;
  }
}
