import { Glyph, IconButton } from '../../design/index.ts';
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
      <Glyph size={14} grid={24}>
        <path d={icon} />
      </Glyph>
    </IconButton>
  ));
}
