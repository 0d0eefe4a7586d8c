import {
  type HeldRead,
  type PanelReads,
  type ReadArgs,
  type ReadName,
  type ReadResult,
  useRead,
} from '@ambrovex/contracts';
import { useRef } from 'react';

/** A read whose last value stays while another page or search is on its way. `isFresh` tells that it answers what is asked now. */
export function useSteadyRead<Name extends ReadName>(
  reads: PanelReads,
  name: Name,
  args: ReadArgs<Name>,
): HeldRead<ReadResult<Name>> & { readonly isFresh: boolean } {
  const { value, error } = useRead(reads, name, args);
  const last = useRef(value);
  if (value !== undefined) last.current = value;
  const held = value ?? last.current;
  return {
    ...(held !== undefined && { value: held }),
    ...(error && { error }),
    isFresh: value !== undefined,
  };
}
