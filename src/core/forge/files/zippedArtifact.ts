import { PassThrough, pipeline, Readable, Transform } from 'node:stream';
import { crc32, createInflateRaw } from 'node:zlib';
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader, type ZipFile } from 'yauzl';
import { ZipFile as NewZipFile } from 'yazl';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { ForgeError } from '../failures.ts';
import { type ArchiveRanges, WholeArchiveSentError } from './archiveRanges.ts';

/** How much of an archive is read at once. */
export const ZIP_FILE_CHUNK_BYTES = 1024 * 1024;
/** What the files of one selection may hold together. */
export const SELECTION_MAX_BYTES = 64 * 1024 * 1024;

const STORED = 0;
const DEFLATED = 8;

/** One file of an archive, as its directory names it. */
export interface ZipEntry {
  /** Its path inside the archive, with "/" between folders. */
  readonly name: string;
  readonly size: number;
}

/** An archive of which only the directory and the files asked for are read. */
export class ZippedArtifact {
  /** In the archive's order, without its folders. */
  readonly files: readonly ZipEntry[];
  readonly #ranges: ArchiveRanges;
  readonly #zip: ZipFile;
  readonly #entries: ReadonlyMap<ZipEntry, Entry>;

  private constructor(ranges: ArchiveRanges, zip: ZipFile, entries: readonly Entry[]) {
    this.#ranges = ranges;
    this.#zip = zip;
    this.#entries = new Map(
      entries
        .filter(({ fileName }) => !fileName.endsWith('/'))
        .map((entry) => [{ name: entry.fileName, size: entry.uncompressedSize }, entry]),
    );
    this.files = [...this.#entries.keys()];
  }

  static async open(ranges: ArchiveRanges): Promise<ZippedArtifact> {
    try {
      return await ZippedArtifact.#open(ranges);
    } catch (error) {
      if (error instanceof ForgeError || error instanceof WholeArchiveSentError) throw error;
      const why = errorWords(error);
      throw new ForgeError('refused', `The archive can't be read: ${why}`, { cause: error });
    }
  }

  static async #open(ranges: ArchiveRanges): Promise<ZippedArtifact> {
    const reader = new ReadAhead(ranges);
    const zip = await fromRandomAccessReaderPromise(reader, ranges.size, {
      lazyEntries: true,
      autoClose: false,
    });
    const entries: Entry[] = [];
    for await (const entry of zip.eachEntry()) entries.push(entry);
    return new ZippedArtifact(ranges, zip, entries);
  }

  /** The files that the names select: each a file's path, or a folder's for all that lies in it. */
  select(names: readonly string[]): readonly ZipEntry[] {
    const selected = this.files.filter(({ name }) =>
      names.some((wanted) => name === wanted || name.startsWith(`${wanted.replace(/\/+$/, '')}/`)),
    );
    if (selected.length === 0) {
      throw refusal('None of the named files is in the artifact; list it with list true');
    }
    const size = selected.reduce((sum, file) => sum + file.size, 0);
    if (size > SELECTION_MAX_BYTES) {
      throw refusal(`The named files hold ${size} bytes, over the 64 MiB limit; select fewer`);
    }
    return selected;
  }

  /** One file's bytes. The stream fails at its end when they aren't those that the archive was made of. */
  async read(file: ZipEntry): Promise<Readable> {
    const entry = this.#entries.get(file);
    if (entry === undefined) throw refusal(`${file.name} is not in the artifact`);
    if (entry.isEncrypted()) throw refusal(`${file.name} is encrypted`);
    if (entry.compressionMethod !== STORED && entry.compressionMethod !== DEFLATED) {
      throw refusal(`${file.name} is compressed in a way that is not read`);
    }
    const { fileDataStart: start } = await this.#zip.readLocalFileHeaderPromise(entry, { minimal: true });
    const packed = Readable.from(this.#parts(start, start + entry.compressedSize));
    const checked = checkingStream(entry);
    const whole =
      entry.compressionMethod === DEFLATED ? [packed, createInflateRaw(), checked] : [packed, checked];
    // A failure on the way ends the last stream with it, and its reader hears of it there.
    pipeline(whole, () => {});
    return checked;
  }

  /** A new archive of exactly these files. */
  archiveOf(files: readonly ZipEntry[]): Readable {
    const archive = new NewZipFile();
    const output = new PassThrough();
    archive.outputStream.pipe(output);
    archive.on('error', (error) => output.destroy(error));
    for (const file of files) {
      archive.addReadStreamLazy(file.name, { size: file.size }, (give) => {
        this.read(file).then(
          (stream) => {
            stream.on('error', (error) => output.destroy(error));
            give(null, stream);
          },
          (error) => output.destroy(error),
        );
      });
    }
    archive.end();
    return output;
  }

  async *#parts(start: number, end: number): AsyncGenerator<Buffer> {
    for (let at = start; at < end; at += ZIP_FILE_CHUNK_BYTES) {
      yield await this.#ranges.bytes(at, Math.min(at + ZIP_FILE_CHUNK_BYTES, end));
    }
  }
}

/** Where one file of an artifact is kept: under its own name, whatever folders it lay in. */
export function keptFileName({ name }: ZipEntry): string {
  const own = name.split(/[/\\]/).at(-1) ?? '';
  if (/^\.{0,2}$|\p{Cc}/u.test(own))
    throw refusal(`No file can be kept under the name ${JSON.stringify(own)}`);
  return own;
}

/** A failure of the archive's in the words of what was asked of it. */
export function archiveFailure(error: unknown, asked: 'list' | 'files'): unknown {
  if (!(error instanceof WholeArchiveSentError)) return error;
  return asked === 'list' ? refusal(error.message) : refusal('The archive cannot be read in parts');
}

/** The directory is asked for entry by entry: each reading takes in what follows as well. */
class ReadAhead extends RandomAccessReader {
  readonly #ranges: ArchiveRanges;
  #start = 0;
  #bytes: Buffer = Buffer.alloc(0);

  constructor(ranges: ArchiveRanges) {
    super();
    this.#ranges = ranges;
  }

  override read(
    buffer: Buffer,
    offset: number,
    length: number,
    position: number,
    callback: (error: Error | null) => void,
  ): void {
    this.#copy(buffer, offset, length, position).then(
      () => callback(null),
      (error) => callback(error),
    );
  }

  async #copy(buffer: Buffer, offset: number, length: number, position: number): Promise<void> {
    const isHere = position >= this.#start && position + length <= this.#start + this.#bytes.length;
    if (!isHere) {
      const end = Math.min(position + Math.max(length, ZIP_FILE_CHUNK_BYTES), this.#ranges.size);
      this.#bytes = await this.#ranges.bytes(position, end);
      this.#start = position;
    }
    const from = position - this.#start;
    if (this.#bytes.copy(buffer, offset, from, from + length) < length)
      throw new Error('The archive ends early.');
  }
}

function checkingStream({ fileName, uncompressedSize, crc32: expected }: Entry): Transform {
  let sum = 0;
  let size = 0;
  const damaged = () => new Error(`${fileName} is damaged in the archive.`);
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      sum = crc32(chunk, sum);
      size += chunk.length;
      // What says that it is small must not grow without end.
      if (size > uncompressedSize) done(damaged());
      else done(null, chunk);
    },
    flush(done) {
      done(size === uncompressedSize && sum === expected ? null : damaged());
    },
  });
}

function refusal(words: string): ForgeError {
  return new ForgeError('refused', words);
}
