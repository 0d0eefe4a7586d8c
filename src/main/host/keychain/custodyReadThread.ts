// Waits for the app on a Mac: one read of the login keychain on a thread of its own, since it may wait for the person.

import { parentPort, workerData } from 'node:worker_threads';
import { z } from 'zod';
import { loadDarwinCustodyApi } from './darwinBinding.ts';

const askedSchema = z.object({
  path: z.string(),
  service: z.string(),
  slot: z.enum(['root', 'authority-head']),
});

const { path, service, slot } = askedSchema.parse(workerData);
const api = loadDarwinCustodyApi(path, () => Promise.reject(new Error('This is that thread.')));
if (!api) throw new Error('There is no keychain here.');
parentPort?.postMessage(api.read(service, slot));
