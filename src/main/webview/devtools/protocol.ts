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
  readonly windowState?: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

interface HeaderEntry {
  readonly name: string;
  readonly value: string;
}

interface TargetFilterEntry {
  readonly type?: string;
  readonly exclude?: boolean;
}

export interface CommandParameters {
  'Browser.close': object;
  'Browser.getWindowForTarget': { readonly targetId?: string };
  'Browser.setContentsSize': { readonly windowId: number; readonly width: number; readonly height: number };
  'Browser.setDownloadBehavior': { readonly behavior: 'deny' | 'allow' | 'default' };
  'Browser.setPermission': {
    readonly permission: { readonly name: string };
    readonly setting: 'granted' | 'denied' | 'prompt';
    readonly origin?: string;
  };
  'Browser.setWindowBounds': { readonly windowId: number; readonly bounds: WindowBounds };
  'DOM.getFileInfo': { readonly objectId: string };
  'DOM.setFileInputFiles': { readonly files: readonly string[]; readonly backendNodeId: number };
  'Emulation.setDeviceMetricsOverride': {
    readonly width: number;
    readonly height: number;
    readonly deviceScaleFactor: number;
    readonly mobile: boolean;
  };
  'Emulation.setIdleOverride': { readonly isUserActive: boolean; readonly isScreenUnlocked: boolean };
  'Fetch.enable': { readonly patterns?: readonly { readonly urlPattern: string }[] };
  'Fetch.failRequest': { readonly requestId: string; readonly errorReason: 'Aborted' | 'BlockedByClient' };
  'Fetch.fulfillRequest': {
    readonly requestId: string;
    readonly responseCode: number;
    readonly responseHeaders?: readonly HeaderEntry[];
    /** In base64. */
    readonly body?: string;
  };
  'Input.dispatchKeyEvent': {
    readonly type: 'keyDown' | 'keyUp' | 'rawKeyDown' | 'char';
    readonly key?: string;
    readonly code?: string;
    readonly text?: string;
    readonly modifiers?: number;
    readonly windowsVirtualKeyCode?: number;
  };
  'Input.dispatchMouseEvent': {
    readonly type: 'mousePressed' | 'mouseReleased' | 'mouseMoved';
    readonly x: number;
    readonly y: number;
    readonly button?: 'left' | 'middle' | 'right';
    /** Which buttons are down, as a sum. */
    readonly buttons?: number;
    readonly clickCount?: number;
  };
  'Page.bringToFront': object;
  'Page.captureScreenshot': object;
  'Page.close': object;
  'Page.crash': object;
  'Page.enable': object;
  'Page.handleJavaScriptDialog': { readonly accept: boolean };
  'Page.navigate': { readonly url: string };
  'Page.reload': object;
  'Page.resetNavigationHistory': object;
  'Page.setInterceptFileChooserDialog': { readonly enabled: boolean };
  'Page.addScriptToEvaluateOnNewDocument': {
    readonly source: string;
    readonly worldName?: string;
    readonly runImmediately?: boolean;
  };
  'Page.removeScriptToEvaluateOnNewDocument': { readonly identifier: string };
  'Page.stopLoading': object;
  'Runtime.addBinding': { readonly name: string; readonly executionContextName?: string };
  'Runtime.callFunctionOn': {
    readonly functionDeclaration: string;
    readonly objectId: string;
    readonly awaitPromise?: boolean;
    readonly returnByValue?: boolean;
  };
  'Runtime.enable': object;
  'Runtime.evaluate': {
    readonly expression: string;
    readonly contextId?: number;
    readonly awaitPromise?: boolean;
    readonly returnByValue?: boolean;
    readonly userGesture?: boolean;
  };
  'Runtime.getProperties': { readonly objectId: string; readonly ownProperties?: boolean };
  'Runtime.runIfWaitingForDebugger': object;
  'Target.closeTarget': { readonly targetId: string };
  'Target.createTarget': { readonly url: string; readonly newWindow?: boolean };
  'Target.setAutoAttach': {
    readonly autoAttach: boolean;
    readonly waitForDebuggerOnStart: boolean;
    /** Always true: the client knows no other way to speak to a target. */
    readonly flatten: true;
    readonly filter?: readonly TargetFilterEntry[];
  };
  'Target.setDiscoverTargets': { readonly discover: boolean };
}

const unread = z.unknown();

const windowBounds = z.object({
  left: z.number().optional(),
  top: z.number().optional(),
  width: z.number().optional(),
  height: z.number().optional(),
  windowState: z.enum(['normal', 'minimized', 'maximized', 'fullscreen']).optional(),
});

export type RemoteObject = z.output<typeof remoteObject>;
const remoteObject = z.object({
  type: z.string(),
  value: z.unknown().optional(),
  description: z.string().optional(),
  objectId: z.string().optional(),
});

const exceptionDetails = z.object({ text: z.string(), exception: remoteObject.optional() });

const evaluated = z.object({ result: remoteObject, exceptionDetails: exceptionDetails.optional() });

const answers = {
  'Browser.close': unread,
  'Browser.getWindowForTarget': z.object({ windowId: z.number(), bounds: windowBounds }),
  'Browser.setContentsSize': unread,
  'Browser.setDownloadBehavior': unread,
  'Browser.setPermission': unread,
  'Browser.setWindowBounds': unread,
  'DOM.getFileInfo': z.object({ path: z.string() }),
  'DOM.setFileInputFiles': unread,
  'Emulation.setDeviceMetricsOverride': unread,
  'Emulation.setIdleOverride': unread,
  'Fetch.enable': unread,
  'Fetch.failRequest': unread,
  'Fetch.fulfillRequest': unread,
  'Input.dispatchKeyEvent': unread,
  'Input.dispatchMouseEvent': unread,
  'Page.bringToFront': unread,
  'Page.captureScreenshot': z.object({ data: z.base64() }),
  'Page.close': unread,
  'Page.crash': unread,
  'Page.enable': unread,
  'Page.handleJavaScriptDialog': unread,
  'Page.navigate': z.object({ errorText: z.string().optional() }),
  'Page.reload': unread,
  'Page.resetNavigationHistory': unread,
  'Page.setInterceptFileChooserDialog': unread,
  'Page.addScriptToEvaluateOnNewDocument': z.object({ identifier: z.string() }),
  'Page.removeScriptToEvaluateOnNewDocument': unread,
  'Page.stopLoading': unread,
  'Runtime.addBinding': unread,
  'Runtime.callFunctionOn': evaluated,
  'Runtime.enable': unread,
  'Runtime.evaluate': evaluated,
  'Runtime.getProperties': z.object({
    result: z.array(z.object({ name: z.string(), value: remoteObject.optional() })),
  }),
  'Runtime.runIfWaitingForDebugger': unread,
  'Target.closeTarget': unread,
  'Target.createTarget': z.object({ targetId: z.string() }),
  'Target.setAutoAttach': unread,
  'Target.setDiscoverTargets': unread,
} as const satisfies Readonly<Record<keyof CommandParameters, z.ZodType>>;

const events = {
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
  'Page.fileChooserOpened': z.object({ backendNodeId: z.number().optional() }),
  'Page.javascriptDialogOpening': z.object({ type: z.string() }),
  'Runtime.bindingCalled': z.object({
    name: z.string(),
    payload: z.string(),
    executionContextId: z.number(),
  }),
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
    targetInfo: z.object({
      targetId: z.string(),
      type: z.string(),
      url: z.string(),
      openerId: z.string().optional(),
    }),
  }),
  'Target.detachedFromTarget': z.object({ sessionId: z.string() }),
  'Target.targetCrashed': z.object({ targetId: z.string(), status: z.string() }),
} as const satisfies Readonly<Record<string, z.ZodType>>;

export type CommandName = keyof CommandParameters;
export type CommandAnswers = { readonly [Name in CommandName]: z.output<(typeof answers)[Name]> };
export type EventName = keyof typeof events;
export type Events = { readonly [Name in EventName]: z.output<(typeof events)[Name]> };

export const answerSchemas: { readonly [Name in CommandName]: z.ZodType<CommandAnswers[Name]> } = answers;
export const eventSchemas: { readonly [Name in EventName]: z.ZodType<Events[Name]> } = events;
