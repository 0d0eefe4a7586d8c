// Writes src/shared/panels/ambrovexEnv.ts: the types that people's own panels are written against, as their editor and the
// crewmates read them. They are made of the schemas that the app itself checks with, and of src/shared/panels/contract.ts.
// Run it after each change there or in the catalogue of reads; a test tells when that was forgotten.

import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { ACTIONS } from '../src/shared/actions/catalog.ts';
import { mapFields } from '../src/shared/common/mapFields.ts';
import { declarationOf } from '../src/shared/ipc.ts';
import {
  panelSizeSchema,
  personalManifestSchema,
  personalPresenceSchema,
} from '../src/shared/panels/manifest.ts';
import { PANEL_ACTIONS } from '../src/shared/panels/panelActions.ts';
import { PANEL_CHANGE_NAMES } from '../src/shared/panels/panelChanges.ts';
import { storeValueSchema } from '../src/shared/panels/panelStore.ts';
import { PANEL_SETTING_NAMES, panelSettingValuesSchema } from '../src/shared/panels/settingNames.ts';
import { panelFeedLineSchema } from '../src/shared/reads/activity.ts';
import { readCatalog } from '../src/shared/reads/readCatalog.ts';
import {
  knowledgeCollectionsSchema,
  knowledgeConceptsSchema,
  knowledgeDirectionSchema,
  knowledgeEntrySchema,
  knowledgeFindingsSchema,
  knowledgeGraphSchema,
} from '../src/shared/records/knowledgeView.ts';
import { panelPlacementSchema } from '../src/shared/records/layout.ts';
import {
  boardLinkSchema,
  boardProjectSchema,
  taskBoardSchema,
  taskViewSchema,
} from '../src/shared/records/taskBoard.ts';
import { usageAmountSchema } from '../src/shared/records/usageSummary.ts';

const PANELS = join(import.meta.dirname, '../src/shared/panels');

/** Where the part of the contract begins that panels are given as it stands. */
const GIVEN = /^\/\/ The text below .*\n\n/m;

type JsonSchema = z.core.JSONSchema.JSONSchema;

/** Types with a name of their own, as the app hands them out. */
const TOLD = {
  StoreValue: storeValueSchema,
  PanelSettingValues: panelSettingValuesSchema,
  PanelFeedLine: panelFeedLineSchema,
  TaskBoard: taskBoardSchema,
  TaskView: taskViewSchema,
  BoardProject: boardProjectSchema,
  BoardLink: boardLinkSchema,
  UsageAmount: usageAmountSchema,
  PanelKnowledgeCollections: knowledgeCollectionsSchema,
  PanelKnowledgeGraph: knowledgeGraphSchema,
  PanelKnowledgeConcepts: knowledgeConceptsSchema,
  PanelKnowledgeFindings: knowledgeFindingsSchema,
  PanelKnowledgeDirectionRead: knowledgeDirectionSchema,
  PanelKnowledgeEntryRead: knowledgeEntrySchema,
};

/** Types as the author of a panel writes them. */
const WRITTEN = {
  PersonalManifest: personalManifestSchema,
  PersonalPresence: personalPresenceSchema,
  PanelSize: panelSizeSchema,
  PanelPlacement: panelPlacementSchema,
};

/**
 * Joins two sources into one declaration text: the types made from the schemas, and what
 * contract.ts holds below its marker, taken over unchanged but for trimming and indentation. It
 * writes nothing itself, so a caller can compare the answer with the file on disk.
 */
export function renderAmbrovexEnv(): string {
  const contract = readFileSync(join(PANELS, 'contract.ts'), 'utf8');
  const [start] = GIVEN.exec(contract) ?? [];
  // Without the marker there is no telling where to cut, so the run ends before anything is
  // written.
  if (start === undefined) throw new Error('The contract says nowhere where the text for panels begins.');
  const given = contract.slice(contract.indexOf(start) + start.length);
  // A read with a `shown` part is typed by that part's schema, any other by the response that its
  // channel declares.
  const results = mapFields(readCatalog, (name) => {
    const { shown, channel } = readCatalog[name];
    return shown?.schema ?? declarationOf(channel).response;
  });
  const changes = Object.fromEntries(PANEL_CHANGE_NAMES.map((name) => [name, ACTIONS[name].value]));
  // Output is a value after parsing, where a field with a default is present; input is one before
  // it, where that field may be left out. So what panels receive is rendered as output, and what
  // their authors write or send as input.
  const types = [
    ...typesOf(TOLD, 'output'),
    ...typesOf(WRITTEN, 'input'),
    `export type PanelSettingName = ${PANEL_SETTING_NAMES.map((name) => `'${name}'`).join(' | ')};`,
    ...table('PanelActionInput', PANEL_ACTIONS, 'input'),
    ...table('PanelChangeValue', changes, 'input'),
    'export type PanelChangeName = keyof PanelChangeValueByName;',
    ...table(
      'ReadArgs',
      mapFields(readCatalog, (name) => readCatalog[name].args),
      'input',
    ),
    ...table('ReadResult', results, 'output'),
    'export type ReadName = keyof ReadResultByName;',
  ];
  // PanelKit is not among the types made above, so the text from contract.ts has to declare it.
  const kit = ['useRead', 'useStored'].map((name) => `export const ${name}: PanelKit['${name}'];`);
  // Exports stand inside the `declare module` blocks alone. One at the top level would make the
  // file a module, and the blocks would then extend modules instead of declaring them.
  return [
    '// The types of Ambrovex for your panels. Ambrovex keeps this file as it is: changes here are lost.',
    '',
    "declare module '@ambrovex/contracts' {",
    indented([...types, '', given.trim(), '', ...kit].join('\n')),
    '}',
    '',
    '// What every panel can import besides. A panel is compiled without types of these.',
    "declare module '@ambrovex/ui';",
    "declare module 'react';",
    "declare module '*.css';",
    "declare module 'node:*';",
    "declare module 'react/jsx-runtime' {",
    '  export namespace JSX {',
    '    interface IntrinsicElements {',
    '      [element: string]: unknown;',
    '    }',
    '  }',
    '}',
    '',
  ].join('\n');
}

/**
 * The names given here are those that shapesOf registers, so each comes back as its full shape and
 * no type is declared as itself.
 */
function typesOf(schemas: Readonly<Record<string, z.ZodType>>, io: 'input' | 'output'): readonly string[] {
  const shapes = shapesOf(schemas, io);
  return Object.keys(schemas).map((name) => `export type ${name} = ${typeOf(shapes.get(name))};`);
}

/** A type for each name of a table, as "Type<'name'>". */
function table(type: string, schemas: Readonly<Record<string, z.ZodType>>, io: 'input' | 'output') {
  // With "ReadArgs" this gives the interface `ReadArgsByName` and the lookup `ReadArgs<Name>`. A
  // schema from TOLD or WRITTEN appears by its name, and so in the direction that typesOf declared
  // it in, whatever `io` says here.
  const shapes = shapesOf(schemas, io);
  return [
    `export interface ${type}ByName {`,
    indented(
      Object.keys(schemas)
        .map((name) => `${fieldName(name)}: ${typeOf(shapes.get(name))};`)
        .join('\n'),
    ),
    '}',
    `export type ${type}<Name extends keyof ${type}ByName> = ${type}ByName[Name];`,
  ];
}

/** Each schema's own shape, which names those that have a name of their own. */
function shapesOf(schemas: Readonly<Record<string, z.ZodType>>, io: 'input' | 'output') {
  // The named schemas are registered on every call, so that the converter puts a reference
  // wherever one of them is nested in another schema.
  const registry = z.registry<{ id: string }>();
  for (const [id, schema] of Object.entries({ ...TOLD, ...WRITTEN })) registry.add(schema, { id });
  const ids = new Map<string, string>();
  for (const [name, schema] of Object.entries(schemas)) {
    // The question mark keeps a table's key apart from the names of types. A schema that stands
    // under two keys keeps its first id: if `a` and `b` share one, both map to `a?`.
    const known = registry.get(schema);
    if (!known) registry.add(schema, { id: `${name}?` });
    ids.set(name, known?.id ?? `${name}?`);
  }
  // What JSON Schema can't express, such as a date, comes out empty and ends as `unknown` instead
  // of throwing. A table's key whose schema has a type name then gets a reference to it, not a
  // copy of the shape.
  const { schemas: shapes } = z.toJSONSchema(registry, { io, uri: (id) => id, unrepresentable: 'any' });
  return new Map(
    [...ids].map(([name, id]) => [name, id === name || id.endsWith('?') ? shapes[id] : { $ref: id }]),
  );
}

/**
 * Calls itself for the parts of a schema. The order of the tests matters: a constant or an enum
 * can carry a `type` too, and the narrower statement must win. A missing schema, an empty one and
 * `true` all give `unknown`.
 */
function typeOf(schema: boolean | JsonSchema = {}): string {
  if (typeof schema === 'boolean') return schema ? 'unknown' : 'never';
  const { $ref, anyOf, oneOf, allOf, type, items, prefixItems } = schema;
  const variants = anyOf ?? oneOf;
  // `#/$defs/Item` gives `Item`; a bare `TaskView` stays as it is.
  if ($ref !== undefined) return $ref.replace(/^.*[#/]/, '');
  // Compared with undefined because null, false, 0 and an empty string are constants too.
  if (schema.const !== undefined) return literal(schema.const);
  if (schema.enum) return union(schema.enum.map(literal));
  if (variants) return union(variants.map(typeOf));
  // `&` binds tighter than `|`, so a part that is a union needs its parentheses.
  if (allOf) return allOf.map((part) => `(${typeOf(part)})`).join(' & ');
  if (Array.isArray(type)) return union(type.map((one) => typeOf({ ...schema, type: one })));
  // A tuple has the type "array" as well, so it has to be caught before the plain arrays.
  if (prefixItems) return `readonly [${prefixItems.map(typeOf).join(', ')}]`;
  if (type === 'array') {
    const item = typeOf(Array.isArray(items) ? {} : items);
    // `readonly string[]` needs no parentheses, but in `readonly ('a' | 'b')[]` the brackets would
    // otherwise belong to `'b'` alone.
    return `readonly ${/^\w+$/.test(item) ? item : `(${item})`}[]`;
  }
  if (type === 'object') return recordType(schema);
  return type === 'integer' ? 'number' : (type ?? 'unknown');
}

/**
 * Fields missing from `required` get a question mark, which is where input and output come to
 * differ. Without any fields, the object is either empty or a dictionary.
 */
function recordType({
  properties = {},
  required = [],
  additionalProperties,
  propertyNames,
}: JsonSchema): string {
  const fields = Object.entries(properties).map(
    ([name, schema]) => `${fieldName(name)}${required.includes(name) ? '' : '?'}: ${typeOf(schema)};`,
  );
  // Only a schema, even an empty one, opens the object; a boolean or nothing leaves it closed.
  // Beside listed fields the index signature is `unknown`, since TypeScript demands that each of
  // them fits it.
  const isOpen = typeof additionalProperties === 'object';
  if (fields.length > 0) {
    return ['{', indented([...fields, ...(isOpen ? ['[more: string]: unknown;'] : [])].join('\n')), '}'].join(
      '\n',
    );
  }
  if (!isOpen) return 'Record<string, never>';
  // An index signature can't take a union of literals, so the keys `'a' | 'b'` become a mapped
  // type in which each key may be absent.
  const names = typeOf(propertyNames ?? { type: 'string' });
  return names === 'string'
    ? `{ [name: string]: ${typeOf(additionalProperties)} }`
    : `{ [Name in ${names}]?: ${typeOf(additionalProperties)} }`;
}

function fieldName(name: string): string {
  // A name with a dot or a hyphen is no identifier and has to be quoted.
  return /^\w+$/.test(name) ? name : literal(name);
}

function literal(value: unknown): string {
  // `it's` becomes `'it\'s'`; numbers, booleans and null read the same in JSON and TypeScript.
  return typeof value === 'string' ? `'${value.replace(/['\\]/g, '\\$&')}'` : JSON.stringify(value);
}

function union(types: readonly string[]): string {
  // Different schemas can give the same text, as integer and number do, and it is then listed
  // once, at its first place.
  return [...new Set(types)].join(' | ');
}

function indented(text: string): string {
  // The lookahead skips empty lines, so they get no trailing spaces. Nested calls add up: a field
  // of a table ends up four spaces deep.
  return text.replace(/^(?=.)/gm, '  ');
}

// Only a direct run writes the file; importing renderAmbrovexEnv leaves it alone.
if (import.meta.main) {
  // As a JSON string the whole text is one literal with its quotes and line breaks escaped, so
  // backquotes in the contract can't end it.
  writeFileSync(
    join(PANELS, 'ambrovexEnv.ts'),
    `// Made by scripts/panelContract.ts from the schemas of panels and from contract.ts; changes here are lost.

/** The file \`ambrovex-env.d.ts\` of the personal workspace. */
export const AMBROVEX_ENV_DTS: string =
  // biome-ignore format: one text, to the letter
  ${JSON.stringify(renderAmbrovexEnv())};
`,
  );
}
