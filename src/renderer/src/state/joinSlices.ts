import type { Slice } from './slice.ts';

type OwnOf<Member> = Member extends Slice<infer Own, infer _Api> ? Own : never;
type ApiOf<Member> = Member extends Slice<infer _Own, infer Api> ? Api : never;

/** What is all of a union's members at once. */
type All<Union> = (Union extends unknown ? (member: Union) => void : never) extends (
  all: infer Joined,
) => void
  ? Joined
  : never;

/** The whole state that slices make up, and what they ask of the page API. */
export type JoinedState<Slices> = All<OwnOf<Slices[keyof Slices]>>;
export type JoinedApi<Slices> = All<ApiOf<Slices[keyof Slices]>>;

/** The fields of a slice that another one has as well. */
type Doubled<Slices, Name extends keyof Slices> = {
  [Other in Exclude<keyof Slices, Name>]: keyof OwnOf<Slices[Name]> & keyof OwnOf<Slices[Other]> & string;
}[Exclude<keyof Slices, Name>];

type OwnFieldsAlone<Slices> = {
  readonly [Name in keyof Slices]: [Doubled<Slices, Name>] extends [never]
    ? unknown
    : `The field "${Doubled<Slices, Name>}" belongs to another slice as well`;
};

/** Slices whose fields lie side by side. Two with a field of the same name don't compile: one would overwrite the other. */
export function joinSlices<Slices>(slices: Slices & OwnFieldsAlone<Slices>): Slices {
  return slices;
}
