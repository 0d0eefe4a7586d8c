import {
  observePanelPanels,
  observePanelPanelsOff,
  observePanelPanelsSafeMode,
  type ReadResult,
} from '@ambrovex/contracts';

/** How the panels of others stand, since one of them can be why the app behaves as it does. */
export function PanelsGroup({ panels }: { readonly panels: ReadResult<'observe.sessions'>['panels'] }) {
  const { enabled, offReason, mounts } = panels;
  if (enabled && mounts.length === 0) return null;
  return (
    <section data-observe-panels="">
      <h2>{observePanelPanels()}</h2>
      {enabled ? (
        <ul>
          {mounts.map(({ id, state, why }) => (
            <li key={id} title={why}>{`${id} · ${state}`}</li>
          ))}
        </ul>
      ) : (
        <p>{offReason === 'safe-mode' ? observePanelPanelsSafeMode() : observePanelPanelsOff()}</p>
      )}
    </section>
  );
}
