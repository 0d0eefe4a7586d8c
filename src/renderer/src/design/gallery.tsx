/*
 * Draws the kit's controls on one page, in the look, language and size that the page's address
 * asks for. The module first reads the address, waits for the language and dresses the root
 * element, and only then renders `Gallery`, so the first drawing already has all three. Each
 * section is a component with its own state, if it needs any, and shares nothing with the others
 * but the constants and the `Card` and `Row` wrappers. The handlers change that local state at
 * most, so pressing something here has no effect beyond the page.
 */
import '../common/withoutCodeGeneration.ts';
import { type ReactNode, useRef, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { languageDirection } from '../../../shared/i18n/language.ts';
import { speakLanguage } from '../../../shared/i18n/speakLanguage.ts';
import { BUILT_IN_THEMES, isBuiltInTheme } from '../../../shared/looks/builtInThemes.ts';
import { COLORS } from '../../../shared/looks/colorTokens.ts';
import {
  Badge,
  Button,
  CheckGlyph,
  ChoicePills,
  CloseGlyph,
  ComposerCount,
  ComposerCountAnnouncer,
  ComposerField,
  ComposerShell,
  Dialog,
  Disclosure,
  Empty,
  FeedLine,
  HintLine,
  IconButton,
  KeyCap,
  Label,
  MaximizeGlyph,
  MenuPanel,
  MinusGlyph,
  ModelChip,
  MoreGlyph,
  PanelTaskKeyText,
  PictureChips,
  PinGlyph,
  PlusGlyph,
  PointMenu,
  RestoreGlyph,
  type RowMenuItem,
  SearchGlyph,
  SecretField,
  type SecretFieldHandle,
  SendGlyph,
  SettingsGlyph,
  Switch,
  TabButton,
  TabRow,
  TextField,
} from './index.ts';
import { wearLook, wearSize } from './wearLook.ts';
import './styles.css';
import './gallery.css';

/** The gallery's own words are for developers, and so are in English; long ones show what gives way. */
const LONG = 'Freigabebenachrichtigungseinstellungen zurücksetzen';
/**
 * The encoding is needed for the colours: a bare `#` in a data URL starts the fragment, and the
 * picture would be cut off at the first `fill`.
 */
const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><path fill="#38aae6" d="M0 0h8v8H0z"/><path fill="#ffa257" d="m0 8 3-5 2 3 1-1 2 3z"/></svg>',
)}`;
/**
 * Low enough to pass by typing, so that the states around the limit can be seen. The count and the
 * right to send both measure against it, in UTF-16 units as `length` gives them, so an emoji can
 * take two or more.
 */
const MESSAGE_MAX = 120;

/**
 * Read once, as the module loads: another look, language or size needs the page loaded again with
 * a changed address, such as `?look=light&language=de&size=120`.
 */
const asked = new URLSearchParams(location.search);
const look = asked.get('look') ?? 'dark';
const language = asked.get('language') ?? 'en';
// Holds up the rest of the module, the rendering included, until the language is there. If it
// fails, nothing below runs and the page stays empty.
await speakLanguage(language);
document.documentElement.lang = language;
// The direction goes on the root element because the kit reads it from computed style: the arrow
// keys in a row of tabs and the side on which a menu opens at a point both follow it.
document.documentElement.dir = languageDirection(language);
// A built-in theme brings its own base, light or dark, along with its colours. Any other value
// picks a plain base: 'light' gives light, and everything else, a misspelt name included, gives
// dark.
wearLook(document.documentElement, {
  ...(isBuiltInTheme(look)
    ? { theme: BUILT_IN_THEMES[look].base, colorTheme: look }
    : { theme: look === 'light' ? 'light' : 'dark' }),
});
// The address gives text, so it is turned into a number; 100 stands in when no size is asked for.
wearSize(document.documentElement, Number(asked.get('size') ?? 100));

/**
 * Holds no state, so typing in one section doesn't draw the others again. The swatches come from
 * the keys of `COLORS`, so a new colour token appears without a change here. Each key has to be a
 * custom property's full name, since it goes into `var(...)` as it is; only the caption drops the
 * two leading dashes, so `--fg-2` would read `fg-2`.
 */
function Gallery() {
  return (
    <main className="gallery">
      <header className="gallery-head">
        <h1>Every control</h1>
        <p>{isBuiltInTheme(look) ? BUILT_IN_THEMES[look].name : look}</p>
      </header>
      <div className="gallery-columns">
        <Buttons />
        <Choices />
        <Fields />
        <Menus />
        <Facts />
        <PanelParts />
        <Card title="Type">
          <span style={{ fontSize: 'var(--text-xl)', lineHeight: 1.2 }}>Two answers wait for you</span>
          <span style={{ fontSize: 'var(--text-lg)' }}>Which database should the shop use?</span>
          <span>
            Body text with <a href="#card">a card to open</a>, and words that <em>stand out</em>.
          </span>
          <span style={{ color: 'var(--fg-2)', fontSize: 'var(--text-sm)' }}>
            Secondary, at the small size
          </span>
          <code style={{ fontFamily: 'var(--font-mono)', fontSize: 'var(--text-sm)' }}>
            const crew = await hire(3, &quot;0O 1lI&quot;);
          </code>
        </Card>
      </div>
      <Message />
      <Card title="Colours">
        <div className="gallery-swatches">
          {Object.keys(COLORS).map((name) => (
            <span key={name} className="gallery-swatch" style={{ '--swatch': `var(${name})` }}>
              {name.slice(2)}
            </span>
          ))}
        </div>
      </Card>
    </main>
  );
}

/**
 * States such as `disabled`, `pending` and `aria-pressed` are fixed in the markup, so they stay in
 * view whatever is pressed. The long label stands in a row of its own, where its width pushes no
 * other button about.
 */
function Buttons() {
  return (
    <Card title="Buttons">
      <Row>
        <Button variant="primary">Merge</Button>
        <Button>Ask again</Button>
        <Button variant="ghost">Decline</Button>
        <Button danger>Discard</Button>
        <Button danger variant="ghost">
          Remove
        </Button>
      </Row>
      <Row>
        <Button variant="primary" disabled>
          Merge
        </Button>
        <Button disabled>Ask again</Button>
        <Button variant="ghost" disabled>
          Decline
        </Button>
        <Button variant="primary" pending>
          Merge
        </Button>
      </Row>
      <Row>
        <Button size="sm" variant="primary">
          Queue
        </Button>
        <Button size="sm">Start now</Button>
        <Button hint={<KeyCap>⌘K</KeyCap>}>Search</Button>
      </Row>
      <Row>
        <Button variant="primary">{LONG}</Button>
      </Row>
      <Row>
        <IconButton label="Find in this card">
          <SearchGlyph />
        </IconButton>
        <IconButton label="Maximize card" hint={<KeyCap>⇧⌘M</KeyCap>}>
          <MaximizeGlyph />
        </IconButton>
        <IconButton label="Restore card">
          <RestoreGlyph />
        </IconButton>
        <IconButton label="Put aside">
          <MinusGlyph />
        </IconButton>
        <IconButton label="Settings" aria-pressed>
          <SettingsGlyph />
        </IconButton>
        <IconButton label="Add" disabled>
          <PlusGlyph />
        </IconButton>
        <IconButton label="Pin" size="sm">
          <PinGlyph pinned={false} />
        </IconButton>
        <IconButton label="Unpin" size="sm">
          <PinGlyph pinned />
        </IconButton>
        <IconButton label="Close" size="sm">
          <CloseGlyph size={12} />
        </IconButton>
      </Row>
    </Card>
  );
}

function Choices() {
  // Moves the pills only. The page's look comes from the address, and picking 'Light' here doesn't
  // change it.
  const [theme, setTheme] = useState('dark');
  // One value drives both switches of the first row, the second one inverted: while `on` is true
  // it shows unchecked, and checking it calls `setOn(false)`, which turns 'Notifications' off. The
  // two in the last row have a fixed `checked` but are handed `setOn` as well, so a press that got
  // through to them would show in the row above.
  const [on, setOn] = useState(true);
  return (
    <Card title="Choices">
      <ChoicePills
        label="Theme"
        value={theme}
        onChange={setTheme}
        options={[
          { id: 'dark', label: 'Dark' },
          { id: 'light', label: 'Light' },
          { id: 'own', label: 'Yours', disabled: true },
          { id: 'long', label: LONG },
        ]}
      />
      <Row>
        <Switch checked={on} onChange={setOn} label="Notifications" />
        <Switch checked={!on} onChange={(checked) => setOn(!checked)} label="Off" labelPosition="before" />
      </Row>
      <Row>
        <Switch checked disabled onChange={setOn} label="Disabled" />
        <Switch
          checked={false}
          off
          note="Connect a subscription first"
          onChange={setOn}
          label="Off for a reason"
        />
      </Row>
    </Card>
  );
}

function Fields() {
  // Only the name is held here, and each change has to come back through `setName` for the field
  // to show it. The fields with a `defaultValue` are given a starting text and nothing more, so
  // this component doesn't learn of edits to them.
  const [name, setName] = useState('Harbor');
  // Null until the field has filled it, as the type says, so a reader has to allow for null.
  const secret = useRef<SecretFieldHandle>(null);
  return (
    <Card title="Fields">
      <TextField aria-label="Name" value={name} onChange={({ target }) => setName(target.value)} />
      <TextField aria-label="Address" placeholder="https://git.example.com" />
      <TextField aria-label="Wrong" aria-invalid defaultValue="not an address" />
      <TextField aria-label="Disabled" disabled defaultValue="Can't be changed" />
      <SecretField aria-label="Token" placeholder="Token" handle={secret} />
    </Card>
  );
}

function Menus() {
  // Where the menu opens, in the window's own pixels as `clientX` and `clientY` give them, or null
  // while it is closed. The button on the card and the one in the dialog both set it, so the one
  // `PointMenu` below serves both places, and a second press moves it instead of opening another.
  const [at, setAt] = useState<{ x: number; y: number } | null>(null);
  // The dialog is mounted only while this is true, so whatever it holds inside starts afresh at
  // each opening. 'Discard' and 'Keep it' both do no more than set it back to false.
  const [dialog, setDialog] = useState(false);
  // Shared by the standing panel and the menu at a point, so the same plain, disabled and
  // dangerous entries can be compared in both.
  const items: readonly RowMenuItem[] = [
    { label: 'Open the record', onPick() {} },
    { label: 'Move to another computer', onPick() {} },
    { label: 'Not now', disabled: true, onPick() {} },
    { label: 'Drop the task', danger: true, onPick() {} },
  ];
  return (
    <Card title="Menus and dialogs">
      <Row>
        <MenuPanel label="Task" items={items} onClose={() => {}} />
        <MenuPanel
          label="Size"
          onClose={() => {}}
          items={['Usual', 'Wide', 'Full'].map((label) => ({
            label,
            checked: label === 'Wide',
            // Picking does nothing, and `checked` is worked out from the label, so the mark stays
            // on 'Wide'.
            onPick() {},
          }))}
        />
      </Row>
      <Row>
        <Button id="open-menu" onClick={({ clientX, clientY }) => setAt({ x: clientX, y: clientY })}>
          Open a menu here
        </Button>
        <Button id="open-dialog" onClick={() => setDialog(true)}>
          Open a dialog
        </Button>
      </Row>
      <PointMenu label="Here" items={items} at={at} onClose={() => setAt(null)} />
      {dialog && (
        <Dialog title="Discard the work?" onClose={() => setDialog(false)}>
          <p style={{ marginTop: 0, color: 'var(--fg-2)' }}>
            The branch and its three commits go away. The task closes as dropped.
          </p>
          <Row>
            <Button danger onClick={() => setDialog(false)}>
              Discard
            </Button>
            <Button variant="ghost" onClick={() => setDialog(false)}>
              Keep it
            </Button>
            <IconButton
              label="More"
              id="dialog-menu"
              onClick={({ clientX, clientY }) => setAt({ x: clientX, y: clientY })}
            >
              <MoreGlyph />
            </IconButton>
          </Row>
        </Dialog>
      )}
    </Card>
  );
}

/**
 * The title and the model's chip share one line to show which gives way: the title takes what room
 * is left and ends in an ellipsis, while the chip may take up to 60% of the line. Removing a
 * picture does nothing, so both stay in view.
 */
function Facts() {
  return (
    <Card title="Facts">
      <Row>
        <Badge>Decision</Badge>
        <Badge tone="ok">Passed</Badge>
        <Badge tone="warn">Attention</Badge>
        <Badge tone="danger">Failed</Badge>
        <Badge tone="you">Yours</Badge>
        <Badge outline>Past</Badge>
      </Row>
      <Row>
        <KeyCap>⌘K</KeyCap>
        <KeyCap lit>⌃X</KeyCap>
        <KeyCap>→</KeyCap>
        <KeyCap>Ctrl+Shift+L</KeyCap>
      </Row>
      <div style={{ display: 'flex', alignItems: 'center', gap: 8 }}>
        <span
          style={{ flex: 1, minWidth: 0, overflow: 'hidden', textOverflow: 'ellipsis', whiteSpace: 'nowrap' }}
        >
          SHOP-128 Let people pay with the cards they saved
        </span>
        <ModelChip label="claude-opus-5-5" maxWidth="60%" />
      </div>
      <Row>
        <PictureChips
          pictures={[
            { id: '1', name: 'checkout-page-before.png', preview: PICTURE },
            { id: '2', name: '', preview: PICTURE },
          ]}
          onRemoveAttachment={() => {}}
        />
      </Row>
    </Card>
  );
}

/**
 * Which tab is shown is fixed in the markup, so pressing another doesn't move it. The tabs take
 * their counts as finished text, '1,204' with its separator, while `Label` and `Disclosure` are
 * given numbers.
 */
function PanelParts() {
  // Three words here have the form of a task key, but `taskOf` below answers only those that start
  // with SHOP and gives null for 'UTF-8'. Of the two real keys, `litTaskId` names SHOP-131, so a
  // lit and an unlit one stand in the same sentence.
  const words = 'Merged SHOP-128 after SHOP-131, and left UTF-8 alone';
  return (
    <Card title="Panel parts">
      <Label count={3}>Working</Label>
      <TabRow label="Views">
        <TabButton label="Board" count="12" isShown />
        <TabButton label="Backlog" count="1,204" isShown={false}>
          <KeyCap size="sm">B</KeyCap>
        </TabButton>
        <TabButton label="Graph" isShown={false} />
      </TabRow>
      <TextField size="sm" aria-label="Find" placeholder="Find a task" />
      <div>
        <FeedLine kind="Report" tone="info" time="4m" taskKey="SHOP-128">
          Reported: the saved cards show up at the checkout, and the tests pass on both browsers
        </FeedLine>
        <FeedLine kind="Merged" tone="ok" time="2h">
          <PanelTaskKeyText
            text={words}
            taskOf={(key) => (key.startsWith('SHOP') ? key : null)}
            point={{ peekTask() {}, openRecord: async () => {} }}
            litTaskId="SHOP-131"
          />
        </FeedLine>
        <FeedLine kind="Problem" tone="danger" time="1d">
          The checks failed
        </FeedLine>
        <FeedLine kind="You" tone="you" time="now">
          You chose “Keep both”
        </FeedLine>
      </div>
      <div>
        <Disclosure label="Done · 7d" count={12}>
          <Empty>Nothing was finished this week.</Empty>
        </Disclosure>
        <Disclosure label="Backlog" defaultOpen>
          <Empty>Nothing waits in the backlog.</Empty>
        </Disclosure>
      </div>
    </Card>
  );
}

/**
 * The two fields keep separate texts. The main one can be sent from 1 to 120 characters, not when
 * empty and not at 121, and the count and its announcer get the same length and limit, so they
 * can't disagree. Sending only empties the field.
 */
function Message() {
  const [words, setWords] = useState('');
  // Starts with a line break in it, so the reply field can be seen with more than one line before
  // anything is typed.
  const [reply, setReply] = useState('Keep the old column for a week,\nthen drop it.');
  return (
    <Card title="Messages">
      <ComposerShell size="main-message">
        <ComposerField
          messageField="main-message"
          aria-label="Main message"
          placeholder="What should the crew do?"
          value={words}
          onValue={setWords}
          lineCap={6}
          canSend={words !== '' && words.length <= MESSAGE_MAX}
          onSend={() => setWords('')}
        />
        <ComposerCount length={words.length} max={MESSAGE_MAX} />
        <ComposerCountAnnouncer length={words.length} max={MESSAGE_MAX} />
        <IconButton label="Send" disabled={words === ''}>
          <SendGlyph />
        </IconButton>
      </ComposerShell>
      <HintLine
        id="hint"
        hint={{
          kind: 'command',
          parts: ['press', { key: '⌘L' }, 'to write a message,', { key: '⌘K' }, 'to search'],
        }}
      />
      <div style={{ maxWidth: 420 }}>
        <ComposerShell size="reply">
          <ComposerField
            messageField="reply"
            aria-label="Reply"
            value={reply}
            onValue={setReply}
            lineCap={5}
            canSend
            onSend={() => setReply('')}
          />
          <IconButton label="Send the reply" size="sm">
            <CheckGlyph size={14} />
          </IconButton>
        </ComposerShell>
      </div>
    </Card>
  );
}

/**
 * The frame of every section: the title becomes a second-level heading under the page's `h1`,
 * which keeps the outline in order for assistive technology.
 */
function Card({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="gallery-card">
      <h2>{title}</h2>
      {children}
    </section>
  );
}

function Row({ children }: { children: ReactNode }) {
  return <div className="gallery-row">{children}</div>;
}

/**
 * Without the element nothing is drawn and no error is thrown. This has to stay last: the
 * language, look and size set above are then in place before the first control measures itself or
 * reads a style.
 */
const root = document.getElementById('root');
if (root) createRoot(root).render(<Gallery />);
