import type { Provider } from '@earendil-works/pi-ai';
import { classify } from '@earendil-works/pi-ai/api/typesafe-system-one';
import { OPENCODE_GO_CLASSIFIER_MODELS } from '@earendil-works/pi-ai/providers/opencode-go.models';

const OWN = [
  OPENCODE_GO_CLASSIFIER_MODELS['gpt-6-luna-decision'],
  OPENCODE_GO_CLASSIFIER_MODELS['gemini-decision-1'],
];

/** OpenCode Go's client with its decision models, also where its catalog knows none or not yet all of them. */
export function withOpenCodeGoDecisions(client: Provider): Provider {
  if (client.classify) return client;
  return {
    ...client,
    classify,
    getAllModels() {
      const listed = client.getAllModels?.() ?? client.getModels();
      const known = new Set(listed.flatMap((model) => (model.type === 'classifier' ? model.id : [])));
      return [...listed, ...OWN.filter(({ id }) => !known.has(id))];
    },
  };
}
