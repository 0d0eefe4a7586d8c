// Runs in every window of the app before any code of its page.

import { takePageHost } from '../main/webview/page/host.ts';
import { createApi } from './createApi.ts';

Object.defineProperty(globalThis, 'ambrovex', { value: createApi(takePageHost()), enumerable: true });
