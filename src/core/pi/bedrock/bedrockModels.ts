import type { Api, Model } from '@earendil-works/pi-ai';

/** Where a cross-region profile's models run, by how the names of its regions begin. */
const GEOGRAPHIES: readonly (readonly [region: RegExp, profile: string])[] = [
  [/^us-gov-/, 'us-gov'],
  [/^us-/, 'us'],
  [/^eu-/, 'eu'],
  [/^ca-/, 'ca'],
  [/^ap-northeast-[13]$/, 'jp'],
  [/^ap-southeast-[246]$/, 'au'],
  [/^ap-south-/, 'in'],
  [/^ap-/, 'apac'],
];

/** A Claude model as Bedrock names it: perhaps a profile, the model's own id, and a version. */
const CLAUDE = /^(?:([a-z-]+)\.)?anthropic\.(claude-.+?)(?:-v\d+(?::\d+)?)?$/;

/** The stock list's Claude models, worded as Anthropic's own catalog has them, since they take the same requests. */
export async function claudeModelsOnBedrock(): Promise<readonly Model<Api>[]> {
  const [{ AMAZON_BEDROCK_MODELS }, { ANTHROPIC_MODELS }] = await Promise.all([
    import('@earendil-works/pi-ai/providers/amazon-bedrock.models'),
    import('@earendil-works/pi-ai/providers/anthropic.models'),
  ]);
  const known = new Map<string, Model<Api>>(Object.entries<Model<Api>>(ANTHROPIC_MODELS));
  return Object.values<Model<Api>>(AMAZON_BEDROCK_MODELS).flatMap((model) => {
    const id = CLAUDE.exec(model.id)?.[2];
    if (id === undefined) return [];
    const own = known.get(id) ?? known.get(id.replace(/-\d{8}$/, ''));
    const { compat: _, thinkingLevelMap = own?.thinkingLevelMap, ...rest } = model;
    return {
      ...rest,
      api: 'anthropic-messages',
      ...(thinkingLevelMap && { thinkingLevelMap }),
      compat: thinkingWays(own),
    };
  });
}

/** Which names to try for each model in a region, the one that stays nearest first. */
export function bedrockNamesIn(region: string, ids: readonly string[]): readonly (readonly string[])[] {
  const near = GEOGRAPHIES.find(([regions]) => regions.test(region))?.[1];
  const places = [near, 'global', undefined];
  const byModel = Map.groupBy(ids, (id) => CLAUDE.exec(id)?.[2] ?? id);
  return [...byModel.values()]
    .map((names) => places.flatMap((place) => names.filter((name) => CLAUDE.exec(name)?.[1] === place)))
    .filter((names) => names.length > 0);
}

/** Of what Anthropic's own service takes, Bedrock is sure to take how a model thinks. */
function thinkingWays(model: Model<Api> | undefined): NonNullable<Model<'anthropic-messages'>['compat']> {
  const { forceAdaptiveThinking, supportsTemperature } = (model as Model<'anthropic-messages'>)?.compat ?? {};
  return {
    supportsEagerToolInputStreaming: false,
    ...(forceAdaptiveThinking !== undefined && { forceAdaptiveThinking }),
    ...(supportsTemperature !== undefined && { supportsTemperature }),
  };
}
