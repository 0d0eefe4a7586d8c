/**
 * The file operations of whatever walks, copies or deletes folders that hold installed apps. They see an app's
 * archive file as the file it is; a program whose own file system shows it as a folder puts its plain one here.
 */
export {
  closeSync,
  createReadStream,
  fstatSync,
  lstatSync,
  openSync,
  readdirSync,
  readlinkSync,
  readSync,
} from 'node:fs';
export { chmod, cp, lstat, mkdir, readdir, readFile, readlink, rename, rm, utimes } from 'node:fs/promises';
