import { shellGreeting, shellNothingWaits } from '../../../../shared/i18n/messages.ts';
import { CardStack } from '../../stage/CardStack.tsx';
import { isGateOpen } from '../../state/home/firstRunSlice.ts';
import { useShellStore } from '../../state/shell.ts';
import { shownEntry } from '../../state/stack/stack.ts';
import { HomeSteerwright } from './HomeSteerwright.tsx';

/** The middle of the home screen: the card stack, or the steerwright with a greeting while no card is up. */
export function Stage() {
  const isEmpty = useShellStore((state) => shownEntry(state) === undefined);
  const hasAnswered = useShellStore((state) => state.firstRunSettled);
  const isAsked = useShellStore(isGateOpen);
  return (
    <div className="window-stage" inert={isAsked}>
      <HomeSteerwright>
        {isEmpty && (
          // Nothing is said of cards before the home has told of them, yet the room is taken.
          <div className="stage-greeting" data-shown={hasAnswered}>
            <h1>{shellGreeting()}</h1>
            <p>{shellNothingWaits()}</p>
          </div>
        )}
      </HomeSteerwright>
      <CardStack />
    </div>
  );
}
