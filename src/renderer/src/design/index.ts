/** The design kit: what windows, the card overlay and every panel draw with. Panels know it as `@ambrovex/ui`. */

export { Badge, type BadgeProps } from './core/Badge.tsx';
export { Button, type ButtonProps } from './core/Button.tsx';
export { ChoicePills, type ChoicePillsProps, type PillOption } from './core/ChoicePills.tsx';
export { ComposerCount, ComposerCountAnnouncer } from './core/ComposerCount.tsx';
export { ComposerField, type ComposerFieldProps } from './core/ComposerField.tsx';
export { ComposerShell } from './core/ComposerShell.tsx';
export { historyKey, isComposing, joinKill, type Kill, keyPress } from './core/composerKeys.ts';
export { Dialog, type DialogProps } from './core/Dialog.tsx';
export { IconButton, type IconButtonProps } from './core/IconButton.tsx';
export * from './core/icons.tsx';
export { KeyCap, type KeyCapProps } from './core/KeyCap.tsx';
export { layerOf } from './core/layer.ts';
export {
  EDGE,
  MENU_ITEMS,
  MenuCheck,
  MenuPanel,
  type RowMenuItem,
  stepMenuFocus,
} from './core/MenuPanel.tsx';
export { ModelChip } from './core/ModelChip.tsx';
export { PinGlyph } from './core/PinGlyph.tsx';
export { PointMenu, type PointMenuProps } from './core/PointMenu.tsx';
export { placeBeside } from './core/placement.ts';
export { SecretField, type SecretFieldHandle } from './core/SecretField.tsx';
export { Switch, type SwitchProps } from './core/Switch.tsx';
export { TextField, type TextFieldProps } from './core/TextField.tsx';
export type { Tone } from './core/tone.ts';
export { useRestWords } from './core/useRestWords.tsx';
export { focusWithRing } from './focus/focusWithRing.ts';
export { stepOfKey, stepTo } from './focus/rovingFocus.ts';
export { stepTabs } from './focus/stepTabs.ts';
export { useEscape } from './focus/useEscape.ts';
export { motionEase, motionToken } from './motion/motionToken.ts';
export { hasShellPainted, markShellPainted } from './motion/shellPainted.ts';
export { useInPlaceReveal } from './motion/useInPlaceReveal.ts';
export { usePopoverPresence } from './motion/usePopoverPresence.ts';
export { Disclosure, type DisclosureProps } from './panel/Disclosure.tsx';
export { Empty } from './panel/Empty.tsx';
export { FeedLine, type FeedLineProps, type FeedLineTone } from './panel/FeedLine.tsx';
export { Label } from './panel/Label.tsx';
export { TabButton, type TabButtonProps, TabRow, type TabRowProps } from './panel/TabRow.tsx';
export { TaskKey, type TaskKeyBox, type TaskKeyLook } from './panel/TaskKey.tsx';
export { keyPointOf, type PanelTaskKeys, PanelTaskKeyText, TaskKeyWords } from './panel/TaskKeyWords.tsx';
export { TaskStatusMark } from './panel/TaskStatusMark.tsx';
export { type ComposerHint, HintLine } from './voice/HintLine.tsx';
export { type AttachedPicture, PictureChips } from './voice/PictureChips.tsx';
