import { constants } from 'node:fs';
import { access, mkdir, open } from 'node:fs/promises';
import type {
  EditOperations,
  ReadOperations,
  ToolDefinition,
  WriteOperations,
} from '@earendil-works/pi-coding-agent';
import { plainFile } from '../common/namedFile.ts';
import { runtimeLibrary } from './runtimeLibrary.ts';

/** A whole file is held in memory to be edited. */
const LONGEST_EDITED_BYTES = 64 * 1024 * 1024;
/** A pipe answers at once instead of holding one of the few threads that read files. */
const AT_ONCE = constants.O_NONBLOCK ?? 0;

/**
 * The runtime's own file tools, for plain files alone: they run in this very process, where a device never ends and a few
 * pipes keep everybody else from reading. Where the file lies is the crewmate's to say.
 */
export async function createFileTools(cwd: string): Promise<readonly ToolDefinition[]> {
  const { agent } = await runtimeLibrary();
  const reads: ReadOperations = {
    access: (path) => isPlain(path, constants.R_OK),
    readFile: readWhole,
    createReadStream: readPieces,
    detectImageMimeType: agent.detectSupportedImageMimeTypeFromFile,
  };
  const edits: EditOperations = {
    access: (path) => isPlain(path, constants.R_OK | constants.W_OK),
    readFile: readWhole,
    writeFile: writeWhole,
  };
  const writes: WriteOperations = {
    mkdir: async (folder) => void (await mkdir(folder, { recursive: true })),
    writeFile: writeWhole,
  };
  return [
    agent.defineTool(agent.createReadToolDefinition(cwd, { operations: reads })),
    agent.defineTool(agent.createEditToolDefinition(cwd, { operations: edits })),
    agent.defineTool(agent.createWriteToolDefinition(cwd, { operations: writes })),
  ];
}

async function isPlain(path: string, mode: number): Promise<void> {
  await access(path, mode);
  await using file = await openPlain(path, constants.O_RDONLY);
  void file;
}

async function openPlain(path: string, flags: number) {
  const file = await open(path, flags | AT_ONCE);
  try {
    plainFile(path, await file.stat());
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

async function readWhole(path: string): Promise<Buffer> {
  await using file = await openPlain(path, constants.O_RDONLY);
  const { size } = await file.stat();
  if (size > LONGEST_EDITED_BYTES) throw new Error(`${path} is too long to be read whole.`);
  return await file.readFile();
}

/** As long as the file is when it is opened; one that tells no size is read to its end. */
async function* readPieces(path: string): AsyncGenerator<Uint8Array> {
  await using file = await openPlain(path, constants.O_RDONLY);
  const { size } = await file.stat();
  yield* file.createReadStream({ autoClose: false, ...(size > 0 && { end: size - 1 }) });
}

async function writeWhole(path: string, content: string): Promise<void> {
  await using file = await openPlain(path, constants.O_WRONLY | constants.O_CREAT);
  await file.truncate();
  await file.writeFile(content);
}
