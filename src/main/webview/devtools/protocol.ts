/*
 * Describes the commands and events twice over: as static types for what is sent, and as zod
 * schemas for what comes back. `CommandParameters` sets the list of commands, and `answers` must
 * hold a schema for each of them or it does not compile. The answer and event types are derived
 * from the schemas, so a schema is the one place to change when another field is to be read. The
 * pipe looks up a schema by command or event name and parses with it before a caller or listener
 * sees the data. Parameters are checked by the compiler alone and go out as they are.
 */
import { z } from 'zod';

/**
 * The part of the browser's DevTools protocol that the app speaks: what each command takes and answers, and
 * what each event carries. Fields that nobody reads are left out.
 */

export interface WindowBounds {
  readonly left?: number;
  readonly top?: number;
  readonly width?: number;
  readonly height?: number;
  /**
   * The browser refuses a state other than "normal" together with a place or a size, so such a
   * change takes two commands.
   */
  readonly windowState?: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

/**
 * A list of pairs rather than a record, so that one name, such as Set-Cookie, can occur more than
 * once.
 */
interface HeaderEntry {
  readonly name: string;
  readonly value: string;
}

/**
 * Entries are tried in order and the first that matches a target decides whether it is taken. An
 * entry without a type matches any target, so a general entry belongs after the particular ones.
 */
interface TargetFilterEntry {
  readonly type?: string;
  readonly exclude?: boolean;
}

/** One node of an accessibility tree. */
export interface AccessibilityNode {
  /**
   * The tree arrives as a flat list; `childIds` refers to these ids within the same answer.
   */
  readonly nodeId: string;
  readonly ignored: boolean;
  /**
   * The inner values are unknown because the answer is not checked at run time; narrow them before
   * use.
   */
  readonly role?: { readonly value?: unknown };
  readonly name?: { readonly value?: unknown };
  readonly value?: { readonly value?: unknown };
  readonly description?: { readonly value?: unknown };
  readonly properties?: readonly { readonly name: string; readonly value: { readonly value?: unknown } }[];
  readonly childIds?: readonly string[];
  /**
   * The same number that the DOM commands take as `backendNodeId`. Missing where no DOM node
   * stands behind the entry.
   */
  readonly backendDOMNodeId?: number;
}

/** The documents of one target, laid flat. Texts are places in `strings`, and -1 for none. */
export interface DocumentSnapshots {
  readonly strings: readonly string[];
  readonly documents: readonly {
    /**
     * A place in `strings`, unlike the frame ids elsewhere, which are the text itself: with 4 here
     * the id is `strings[4]`.
     */
    readonly frameId: number;
    readonly scrollOffsetX?: number;
    readonly scrollOffsetY?: number;
    /**
     * Columns of one table: place 7 in each of the plain arrays speaks of the same node, and
     * `parentIndex[7]` is the place of its parent, or -1 at the root.
     */
    readonly nodes: {
      readonly parentIndex?: readonly number[];
      readonly nodeName?: readonly number[];
      readonly nodeValue?: readonly number[];
      readonly backendNodeId?: readonly number[];
      /**
       * Names and values by turns for each node: [5, 9, 6, 2] means that `strings[5]` has the
       * value `strings[9]`, and `strings[6]` the value `strings[2]`.
       */
      readonly attributes?: readonly (readonly number[])[];
      /**
       * Sparse, unlike the columns above: `index` lists the places of the nodes for which this
       * holds, so a node's own place must be looked for among its values.
       */
      readonly isClickable?: { readonly index: readonly number[] };
      readonly optionSelected?: { readonly index: readonly number[] };
    };
    readonly layout: {
      /**
       * Joins the layout to the nodes, since a node that is not laid out has no entry. With [0,
       * 3], `bounds[1]` belongs to node 3, not to node 1.
       */
      readonly nodeIndex: readonly number[];
      /**
       * Each is x, y, width and height, in that order.
       */
      readonly bounds: readonly (readonly number[])[];
    };
  }[];
}

/** One frame of a target, with those within it that the same process draws. */
export interface FrameTree {
  readonly frame: { readonly id: string };
  /**
   * A frame drawn by another process is a target of its own, so a walk down this tree does not
   * reach it.
   */
  readonly childFrames?: readonly FrameTree[] | undefined;
}

/**
 * The browser must learn from `url` or `domain` where the cookie belongs; the type lets both be
 * left out, but the command then fails.
 */
export interface CookieParameter {
  readonly name: string;
  readonly value: string;
  readonly url?: string;
  readonly domain?: string;
  readonly path?: string;
  readonly secure?: boolean;
  readonly httpOnly?: boolean;
  readonly sameSite?: 'Strict' | 'Lax' | 'None';
  /**
   * In seconds since 1970, not in the milliseconds of `Date.now()`. Without it the cookie lasts
   * only for the session.
   */
  readonly expires?: number;
}

/** Names the site data that a command is about; without it that of the profile itself. */
interface InContext {
  /**
   * May be undefined outright: `JSON.stringify` drops the field, so the command goes out as if it
   * had not been named.
   */
  readonly browserContextId?: string | undefined;
}

export interface PermissionName {
  readonly name: string;
  /** Of "midi": all that its devices understand. Nothing less can be granted. */
  readonly sysex?: boolean;
}

/**
 * Without an id the root frame of the target is meant.
 */
interface OfFrame {
  readonly frameId?: string | undefined;
}

/**
 * Keyed by the name that goes over the wire. Where the parameters are plain `object`, `send` can
 * be called with the command alone. A new command needs an entry here and one in `answers`.
 */
export interface CommandParameters {
  'Accessibility.getFullAXTree': OfFrame;
  'Browser.cancelDownload': InContext & { readonly guid: string };
  'Browser.close': object;
  'Browser.getWindowForTarget': { readonly targetId?: string };
  'Browser.setContentsSize': { readonly windowId: number; readonly width: number; readonly height: number };
  'Browser.setDownloadBehavior': InContext & {
    /**
     * With "allowAndName" the file is saved under the download's guid instead of its suggested
     * name. Both kinds of "allow" need `downloadPath`.
     */
    readonly behavior: 'deny' | 'allow' | 'allowAndName' | 'default';
    readonly downloadPath?: string;
    /**
     * Without this the browser sends neither `Browser.downloadWillBegin` nor
     * `Browser.downloadProgress`.
     */
    readonly eventsEnabled?: boolean;
  };
  'Browser.setPermission': InContext & {
    readonly permission: PermissionName;
    readonly setting: 'granted' | 'denied' | 'prompt';
    /**
     * Without an origin the setting holds for all origins of the context.
     */
    readonly origin?: string;
  };
  'Browser.setWindowBounds': { readonly windowId: number; readonly bounds: WindowBounds };
  'DOM.focus': { readonly backendNodeId: number };
  'DOM.getBoxModel': { readonly backendNodeId: number };
  'DOM.getContentQuads': { readonly backendNodeId: number };
  'DOM.getFrameOwner': { readonly frameId: string };
  'DOM.resolveNode': { readonly backendNodeId: number; readonly executionContextId?: number };
  'DOM.scrollIntoViewIfNeeded': { readonly backendNodeId: number };
  'DOMSnapshot.captureSnapshot': { readonly computedStyles: readonly string[] };
  'DOM.getFileInfo': { readonly objectId: string };
  'DOM.setFileInputFiles': { readonly files: readonly string[]; readonly backendNodeId: number };
  'Emulation.setDeviceMetricsOverride': {
    /**
     * A width, height or scale factor of 0 leaves that measure as it really is.
     */
    readonly width: number;
    readonly height: number;
    readonly deviceScaleFactor: number;
    readonly mobile: boolean;
    readonly screenWidth?: number;
    readonly screenHeight?: number;
  };
  'Emulation.setFocusEmulationEnabled': { readonly enabled: boolean };
  /** Without a place the page is told that there is none. */
  'Emulation.setGeolocationOverride': object;
  'Emulation.setIdleOverride': { readonly isUserActive: boolean; readonly isScreenUnlocked: boolean };
  'Fetch.continueRequest': { readonly requestId: string };
  'Fetch.continueWithAuth': {
    /**
     * The id comes from the Fetch event. Ids of Network events are a separate series and do not
     * fit here.
     */
    readonly requestId: string;
    /**
     * A union, so that a name and password must be given with "ProvideCredentials" and cannot be
     * with "CancelAuth".
     */
    readonly authChallengeResponse:
      | { readonly response: 'CancelAuth' }
      | { readonly response: 'ProvideCredentials'; readonly username: string; readonly password: string };
  };
  'Fetch.enable': {
    /**
     * Without patterns each request is paused. A paused request waits until it is continued,
     * fulfilled or failed, so a listener for `Fetch.requestPaused` has to be in place first.
     */
    readonly patterns?: readonly { readonly urlPattern: string }[];
    /**
     * `Fetch.authRequired` comes only with this set, and each challenge then waits for
     * `Fetch.continueWithAuth`.
     */
    readonly handleAuthRequests?: boolean;
  };
  'Fetch.failRequest': { readonly requestId: string; readonly errorReason: 'Aborted' | 'BlockedByClient' };
  'Fetch.fulfillRequest': {
    readonly requestId: string;
    readonly responseCode: number;
    readonly responseHeaders?: readonly HeaderEntry[];
    /** In base64. */
    readonly body?: string;
  };
  'Input.dispatchKeyEvent': {
    /**
     * "rawKeyDown" presses a key without entering text, and "char" enters text without a press.
     */
    readonly type: 'keyDown' | 'keyUp' | 'rawKeyDown' | 'char';
    readonly key?: string;
    readonly code?: string;
    readonly text?: string;
    /**
     * A sum of Alt 1, Ctrl 2, Meta 4 and Shift 8, so Ctrl with Shift is 10.
     */
    readonly modifiers?: number;
    readonly windowsVirtualKeyCode?: number;
  };
  'Input.dispatchMouseEvent': {
    readonly type: 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel';
    /**
     * In CSS pixels from the top left of the viewport, not of the document, so a scrolled page
     * needs its offset taken off.
     */
    readonly x: number;
    readonly y: number;
    /**
     * The button that this event is about, whereas `buttons` tells the state of them all.
     */
    readonly button?: 'none' | 'left' | 'middle' | 'right';
    /** Which buttons are down, as a sum. */
    readonly buttons?: number;
    /**
     * The second press of a double click carries 2; two presses with 1 are two single clicks.
     */
    readonly clickCount?: number;
    readonly modifiers?: number;
    /**
     * The deltas count only for "mouseWheel".
     */
    readonly deltaX?: number;
    readonly deltaY?: number;
  };
  'Input.insertText': { readonly text: string };
  'Log.enable': object;
  'Network.enable': { readonly maxTotalBufferSize?: number; readonly maxResourceBufferSize?: number };
  'Page.bringToFront': object;
  'Page.captureScreenshot': {
    readonly format?: 'png';
    readonly clip?: {
      readonly x: number;
      readonly y: number;
      readonly width: number;
      readonly height: number;
      readonly scale: number;
    };
    /**
     * Needed for a clip that reaches outside the visible part of the page.
     */
    readonly captureBeyondViewport?: boolean;
  };
  'Page.createIsolatedWorld': { readonly frameId: string; readonly worldName?: string };
  'Page.close': object;
  'Page.crash': object;
  'Page.enable': object;
  'Page.getFrameTree': object;
  'Page.getLayoutMetrics': object;
  'Page.getNavigationHistory': object;
  'Page.handleJavaScriptDialog': { readonly accept: boolean };
  'Page.navigate': { readonly url: string };
  'Page.navigateToHistoryEntry': { readonly entryId: number };
  'Page.reload': object;
  'Page.resetNavigationHistory': object;
  'Page.setInterceptFileChooserDialog': { readonly enabled: boolean };
  'Page.addScriptToEvaluateOnNewDocument': {
    /**
     * Runs in each new document before the page's own scripts.
     */
    readonly source: string;
    /**
     * Names an isolated world, which shares the DOM with the page but not its global variables.
     */
    readonly worldName?: string;
    /**
     * Runs the script in the documents that are already there too, not just in later ones.
     */
    readonly runImmediately?: boolean;
  };
  'Page.removeScriptToEvaluateOnNewDocument': { readonly identifier: string };
  'Page.screencastFrameAck': { readonly sessionId: number };
  'Page.startScreencast': {
    /**
     * Frames are to be acknowledged with `Page.screencastFrameAck`, or the browser stops sending
     * them. The number it takes is the `sessionId` inside the frame event, not the text that names
     * a session of the pipe.
     */
    readonly format: 'jpeg';
    readonly quality: number;
    readonly maxWidth: number;
    readonly maxHeight: number;
  };
  'Page.stopLoading': object;
  'Page.stopScreencast': object;
  'Runtime.addBinding': { readonly name: string; readonly executionContextName?: string };
  'Runtime.callFunctionOn': {
    /**
     * The source of a function, not an expression; it is called with the object of `objectId` as
     * `this`.
     */
    readonly functionDeclaration: string;
    readonly objectId: string;
    readonly arguments?: readonly { readonly value: unknown }[];
    readonly awaitPromise?: boolean;
    /**
     * Sends the result as JSON in `value`. Otherwise an object comes as an `objectId`, which keeps
     * it alive in the page until it is released or its context goes.
     */
    readonly returnByValue?: boolean;
  };
  'Runtime.enable': object;
  'Runtime.evaluate': {
    readonly expression: string;
    /**
     * Without it the code runs in the page's own world. Ids come from
     * `Runtime.executionContextCreated` or `Page.createIsolatedWorld` and die with their document.
     */
    readonly contextId?: number;
    readonly awaitPromise?: boolean;
    readonly returnByValue?: boolean;
    readonly userGesture?: boolean;
  };
  'Runtime.getProperties': { readonly objectId: string; readonly ownProperties?: boolean };
  'Runtime.runIfWaitingForDebugger': object;
  'Runtime.terminateExecution': object;
  'Target.closeTarget': { readonly targetId: string };
  'Storage.clearDataForOrigin': { readonly origin: string; readonly storageTypes: string };
  'Storage.getCookies': InContext;
  'Storage.setCookies': InContext & { readonly cookies: readonly CookieParameter[] };
  'Target.createBrowserContext': {
    readonly disposeOnDetach?: boolean;
    readonly proxyServer?: string;
    readonly proxyBypassList?: string;
  };
  'Target.createTarget': InContext & {
    readonly url: string;
    readonly newWindow?: boolean;
    readonly width?: number;
    readonly height?: number;
  };
  'Target.disposeBrowserContext': { readonly browserContextId: string };
  'Target.setAutoAttach': {
    readonly autoAttach: boolean;
    /**
     * Holds new targets before they run anything, so that they can be set up first. Each then
     * stands still until `Runtime.runIfWaitingForDebugger` is sent in its session.
     */
    readonly waitForDebuggerOnStart: boolean;
    /** Always true: the client knows no other way to speak to a target. */
    readonly flatten: true;
    readonly filter?: readonly TargetFilterEntry[];
  };
  'Target.setDiscoverTargets': { readonly discover: boolean };
}

/**
 * Accepts whatever comes, and types it as unknown so that no caller can read a field by accident.
 * To use such an answer, give it a schema.
 */
const unread = z.unknown();

/** What the browser itself makes and pages can make large: nobody looks at each part of it twice. */
const trusted = <Answer>() => z.custom<Answer>();

/**
 * Four corners, x and y by turns: [10, 10, 60, 10, 60, 30, 10, 30] is a box 50 wide and 20 high.
 * The count of eight is not checked here, and a transformed element need not give an upright box.
 */
const quad = z.array(z.number());

/**
 * The reading side of `WindowBounds`; nothing ties the two together, so change them as a pair.
 */
const windowBounds = z.object({
  left: z.number().optional(),
  top: z.number().optional(),
  width: z.number().optional(),
  height: z.number().optional(),
  windowState: z.enum(['normal', 'minimized', 'maximized', 'fullscreen']).optional(),
});

export type RemoteObject = z.output<typeof remoteObject>;
/**
 * A primitive, or an object asked for by value, comes in `value`; another object comes as an
 * `objectId`. `undefined` has no `value` at all, so tell it by `type`.
 */
const remoteObject = z.object({
  type: z.string(),
  value: z.unknown().optional(),
  description: z.string().optional(),
  objectId: z.string().optional(),
});

const exceptionDetails = z.object({ text: z.string(), exception: remoteObject.optional() });

/**
 * A script that throws does not make the call reject: the answer arrives with `exceptionDetails`
 * set. Look there before using `result`.
 */
const evaluated = z.object({ result: remoteObject, exceptionDetails: exceptionDetails.optional() });

/**
 * For a cookie that ends with the session, `session` is true and `expires` is -1, which must not
 * be taken for a date.
 */
const cookie = z.object({
  name: z.string(),
  value: z.string(),
  domain: z.string(),
  path: z.string(),
  expires: z.number(),
  httpOnly: z.boolean(),
  secure: z.boolean(),
  session: z.boolean(),
  sameSite: z.enum(['Strict', 'Lax', 'None']).optional(),
});

/**
 * `satisfies` demands an entry for each command yet keeps the exact type of each schema, from
 * which the answer types are derived. An answer that does not fit rejects the one call that
 * awaited it. Fields that a `z.object` does not name are dropped in parsing, so they are missing
 * at run time too. A failed load in `Page.navigate` is no refusal: it resolves with `errorText`.
 */
const answers = {
  'Accessibility.getFullAXTree': trusted<{ readonly nodes: readonly AccessibilityNode[] }>(),
  'Browser.cancelDownload': unread,
  'Browser.close': unread,
  'Browser.getWindowForTarget': z.object({ windowId: z.number(), bounds: windowBounds }),
  'Browser.setContentsSize': unread,
  'Browser.setDownloadBehavior': unread,
  'Browser.setPermission': unread,
  'Browser.setWindowBounds': unread,
  'DOM.focus': unread,
  'DOM.getBoxModel': z.object({ model: z.object({ content: quad, border: quad, width: z.number() }) }),
  'DOM.getContentQuads': z.object({ quads: z.array(quad) }),
  'DOM.getFrameOwner': z.object({ backendNodeId: z.number() }),
  'DOM.resolveNode': z.object({ object: remoteObject }),
  'DOM.scrollIntoViewIfNeeded': unread,
  'DOMSnapshot.captureSnapshot': trusted<DocumentSnapshots>(),
  'DOM.getFileInfo': z.object({ path: z.string() }),
  'DOM.setFileInputFiles': unread,
  'Emulation.setDeviceMetricsOverride': unread,
  'Emulation.setFocusEmulationEnabled': unread,
  'Emulation.setGeolocationOverride': unread,
  'Emulation.setIdleOverride': unread,
  'Fetch.continueRequest': unread,
  'Fetch.continueWithAuth': unread,
  'Fetch.enable': unread,
  'Fetch.failRequest': unread,
  'Fetch.fulfillRequest': unread,
  'Input.dispatchKeyEvent': unread,
  'Input.dispatchMouseEvent': unread,
  'Input.insertText': unread,
  'Log.enable': unread,
  'Network.enable': unread,
  'Page.bringToFront': unread,
  'Page.captureScreenshot': z.object({ data: z.base64() }),
  'Page.close': unread,
  'Page.crash': unread,
  'Page.createIsolatedWorld': z.object({ executionContextId: z.number() }),
  'Page.enable': unread,
  'Page.getFrameTree': trusted<{ readonly frameTree: FrameTree }>(),
  'Page.getLayoutMetrics': z.object({
    cssContentSize: z.object({ width: z.number(), height: z.number() }),
  }),
  'Page.getNavigationHistory': z.object({
    currentIndex: z.number(),
    entries: z.array(z.object({ id: z.number(), url: z.string() })),
  }),
  'Page.handleJavaScriptDialog': unread,
  'Page.navigate': z.object({
    errorText: z.string().optional(),
    loaderId: z.string().optional(),
    isDownload: z.boolean().optional(),
  }),
  'Page.navigateToHistoryEntry': unread,
  'Page.reload': unread,
  'Page.resetNavigationHistory': unread,
  'Page.setInterceptFileChooserDialog': unread,
  'Page.addScriptToEvaluateOnNewDocument': z.object({ identifier: z.string() }),
  'Page.removeScriptToEvaluateOnNewDocument': unread,
  'Page.screencastFrameAck': unread,
  'Page.startScreencast': unread,
  'Page.stopLoading': unread,
  'Page.stopScreencast': unread,
  'Runtime.addBinding': unread,
  'Runtime.callFunctionOn': evaluated,
  'Runtime.enable': unread,
  'Runtime.evaluate': evaluated,
  'Runtime.getProperties': z.object({
    result: z.array(z.object({ name: z.string(), value: remoteObject.optional() })),
  }),
  'Runtime.runIfWaitingForDebugger': unread,
  'Runtime.terminateExecution': unread,
  'Target.closeTarget': unread,
  'Storage.clearDataForOrigin': unread,
  'Storage.getCookies': z.object({ cookies: z.array(cookie) }),
  'Storage.setCookies': unread,
  'Target.createBrowserContext': z.object({ browserContextId: z.string() }),
  'Target.createTarget': z.object({ targetId: z.string() }),
  'Target.disposeBrowserContext': unread,
  'Target.setAutoAttach': unread,
  'Target.setDiscoverTargets': unread,
} as const satisfies Readonly<Record<keyof CommandParameters, z.ZodType>>;

/**
 * `openerId` is there for a target that another one opened, and `parentFrameId` for a frame that
 * has become a target of its own.
 */
const targetInfo = z.object({
  targetId: z.string(),
  type: z.string(),
  url: z.string(),
  openerId: z.string().optional(),
  parentFrameId: z.string().optional(),
  browserContextId: z.string().optional(),
});

/**
 * Only the events named here can be listened to; others that the browser sends find no listener
 * and are passed over. Parsing happens for each listener as the event is told, so a field that is
 * required here but missing from the event keeps the listener from being called. Make a field
 * optional if the browser may leave it out.
 */
const events = {
  'Browser.downloadProgress': z.object({
    guid: z.string(),
    receivedBytes: z.number(),
    state: z.enum(['inProgress', 'completed', 'canceled']),
  }),
  'Browser.downloadWillBegin': z.object({
    frameId: z.string(),
    guid: z.string(),
    suggestedFilename: z.string(),
  }),
  'Fetch.authRequired': z.object({
    requestId: z.string(),
    frameId: z.string(),
    request: z.object({ url: z.string() }),
    authChallenge: z.object({ source: z.enum(['Server', 'Proxy']).optional(), origin: z.string() }),
  }),
  'Fetch.requestPaused': z.object({
    requestId: z.string(),
    frameId: z.string(),
    resourceType: z.string(),
    request: z.object({
      url: z.string(),
      method: z.string(),
      headers: z.record(z.string(), z.string()),
      postData: z.string().optional(),
    }),
  }),
  'Log.entryAdded': z.object({
    entry: z.object({ level: z.string(), text: z.string(), url: z.string().optional() }),
  }),
  'Network.loadingFailed': z.object({ requestId: z.string(), errorText: z.string() }),
  'Network.loadingFinished': z.object({ requestId: z.string() }),
  'Network.requestWillBeSent': z.object({
    requestId: z.string(),
    type: z.string().optional(),
    request: z.object({ url: z.string(), method: z.string() }),
    redirectResponse: z.object({ status: z.number() }).optional(),
  }),
  'Network.responseReceived': z.object({
    requestId: z.string(),
    type: z.string(),
    frameId: z.string().optional(),
    response: z.object({ status: z.number(), headers: z.record(z.string(), z.string()) }),
  }),
  'Page.domContentEventFired': unread,
  'Page.fileChooserOpened': z.object({ backendNodeId: z.number().optional(), mode: z.string().optional() }),
  'Page.frameAttached': z.object({ frameId: z.string() }),
  'Page.frameNavigated': z.object({
    frame: z.object({
      id: z.string(),
      loaderId: z.string(),
      parentId: z.string().optional(),
      url: z.string(),
      urlFragment: z.string().optional(),
      unreachableUrl: z.string().optional(),
    }),
  }),
  'Page.frameRequestedNavigation': z.object({ url: z.string(), disposition: z.string() }),
  'Page.frameStartedLoading': z.object({ frameId: z.string() }),
  'Page.frameStartedNavigating': z.object({
    frameId: z.string(),
    loaderId: z.string(),
    navigationType: z.string(),
  }),
  'Page.frameStoppedLoading': z.object({ frameId: z.string() }),
  'Page.javascriptDialogOpening': z.object({ type: z.string(), message: z.string().default('') }),
  'Page.navigatedWithinDocument': z.object({ frameId: z.string(), url: z.string() }),
  'Page.screencastFrame': z.object({
    data: z.string(),
    sessionId: z.number(),
  }),
  'Page.windowOpen': z.object({ url: z.string() }),
  'Runtime.bindingCalled': z.object({
    name: z.string(),
    payload: z.string(),
    executionContextId: z.number(),
  }),
  'Runtime.consoleAPICalled': z.object({ type: z.string(), args: z.array(remoteObject) }),
  'Runtime.exceptionThrown': z.object({ exceptionDetails }),
  'Runtime.executionContextCreated': z.object({
    context: z.object({
      id: z.number(),
      name: z.string(),
      auxData: z.object({ frameId: z.string().optional(), isDefault: z.boolean().optional() }).optional(),
    }),
  }),
  'Runtime.executionContextDestroyed': z.object({ executionContextId: z.number() }),
  'Runtime.executionContextsCleared': unread,
  'Target.attachedToTarget': z.object({
    sessionId: z.string(),
    waitingForDebugger: z.boolean(),
    targetInfo,
  }),
  'Target.detachedFromTarget': z.object({ sessionId: z.string() }),
  'Target.targetCreated': z.object({ targetInfo }),
  'Target.targetDestroyed': z.object({ targetId: z.string() }),
  'Target.targetCrashed': z.object({ targetId: z.string(), status: z.string() }),
} as const satisfies Readonly<Record<string, z.ZodType>>;

export type CommandName = keyof CommandParameters;
/**
 * What a caller gets after parsing, so defaults are already filled in and unnamed fields are gone.
 */
export type CommandAnswers = { readonly [Name in CommandName]: z.output<(typeof answers)[Name]> };
export type EventName = keyof typeof events;
export type Events = { readonly [Name in EventName]: z.output<(typeof events)[Name]> };

/**
 * The same object under a mapped type. It lets the pipe index by a generic command name and get
 * the answer type of that very command, rather than a union of them all.
 */
export const answerSchemas: { readonly [Name in CommandName]: z.ZodType<CommandAnswers[Name]> } = answers;
/**
 * Typed in the same way for events. The pipe also uses the schema of `Target.detachedFromTarget`
 * itself, to learn which session to forget, so that entry must keep its `sessionId`.
 */
export const eventSchemas: { readonly [Name in EventName]: z.ZodType<Events[Name]> } = events;
