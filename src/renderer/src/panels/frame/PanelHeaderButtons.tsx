import { IconButton } from '../../design/index.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { askPanel } from './askPanel.ts';

/** The buttons that a panel puts into its own header. */
export function PanelHeaderButtons({ panel: { id, header } }: { readonly panel: SidePanel }) {
  return header.map(({ name, title, icon, takesKeyboard }) => (
    <IconButton
      key={name}
      label={title}
      size="sm"
      data-panel-button={name}
      // A key presses a button without a place of the pointer.
      onClick={({ detail }) => askPanel(id, { name, takesKeyboard }, detail === 0 ? 'key' : 'click')}
    >
      <svg
        width="14"
        height="14"
        viewBox="0 0 24 24"
        fill="none"
        stroke="currentColor"
        strokeWidth="1.5"
        strokeLinecap="round"
        strokeLinejoin="round"
        aria-hidden="true"
      >
        <path d={icon} />
      </svg>
    </IconButton>
  ));
}
