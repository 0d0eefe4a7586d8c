import './RoundMark.css';

/** The steerwright beside its words: the app's hexagon, which turns while it works. */
export function RoundMark({ isWorking }: { readonly isWorking: boolean }) {
  return (
    <svg className="round-mark" data-working={isWorking || undefined} viewBox="0 0 16 16" aria-hidden="true">
      <path className="round-mark-edge" d="M8 1.500 13.630 4.750v6.500L8 14.500l-5.630-3.250v-6.500z" />
      <path className="round-mark-needle" d="M8 4.800 10.300 10.800 8 9.600l-2.300 1.200z" />
    </svg>
  );
}
