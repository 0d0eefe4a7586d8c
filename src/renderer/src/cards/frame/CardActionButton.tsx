import type { CardAction } from '../../../../shared/cards/actions.ts';
import { labelOf } from '../../../../shared/cards/words.ts';
import type { CommandId } from '../../../../shared/keyboard/commands.ts';
import { Button, type ButtonProps } from '../../design/index.ts';
import { CommandKey } from '../../keys/CommandKey.tsx';
import type { CollectAnswers } from '../../state/cards/cardSliceActions.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';

/** The commands that press the choices of a card, the recommended one first. */
const CHOICE_COMMANDS: readonly CommandId[] = [
  'choices.recommended',
  'choices.second',
  'choices.third',
  'choices.fourth',
];

export interface CardActionButtonProps {
  readonly cardId: string;
  readonly action: CardAction;
  readonly actions: readonly CardAction[];
  readonly collect: CollectAnswers;
  /** Whether the card has changed and what is new can't be read yet; a press does nothing then. */
  readonly isUnread: () => boolean;
  /** There is nothing to read that the choice would be about. */
  readonly isOff: boolean;
}

export function CardActionButton({
  cardId,
  action,
  actions,
  collect,
  isUnread,
  isOff,
}: CardActionButtonProps) {
  const pending = useShellStore(({ pendingCardActions }) => pendingCardActions[cardId]?.actionId);
  const command = commandOf(action, actions);
  const isPending = pending === action.id;
  return (
    <Button
      variant={variantOf(action)}
      danger={action.danger === true || action.variant === 'danger'}
      pending={isPending}
      aria-disabled={isOff || (pending !== undefined && !isPending)}
      hint={command && <CommandKey command={command} />}
      data-key-command={command}
      data-card-declines={action.declines}
      onClick={() => {
        if (isOff || isUnread()) return;
        void shellStore.getState().actOnCard(cardId, action.id, 'chrome', undefined, collect);
      }}
    >
      {labelOf(action)}
    </Button>
  );
}

/** The command whose key presses a choice; of more than four, the rest have none. */
export function commandOf(action: CardAction, actions: readonly CardAction[]): CommandId | undefined {
  if (action.declines) return 'cards.decline';
  const choices = actions.filter(({ declines }) => !declines);
  const recommendedFirst = [...choices.filter(isDefault), ...choices.filter((choice) => !isDefault(choice))];
  return CHOICE_COMMANDS[recommendedFirst.indexOf(action)];
}

function isDefault({ default: first }: CardAction): boolean {
  return first === true;
}

function variantOf({ variant, default: first, declines }: CardAction): NonNullable<ButtonProps['variant']> {
  if (variant !== undefined && variant !== 'danger') return variant;
  if (first) return 'primary';
  return declines ? 'ghost' : 'secondary';
}
