import { parentPort, workerData } from 'node:worker_threads';
import { pageText } from './pageText.ts';

const { html, address }: { readonly html: string; readonly address: string } = workerData;
parentPort?.postMessage(pageText(html, address));
