/** Why a panel can't be compiled. Whoever wrote it reads the words. */
export class PersonalCompileError extends Error {
  override readonly name = 'PersonalCompileError';
  readonly extensionId: string;
  /** The file with the fault, or the one that imports it: the panel's id, and the path inside its folder. */
  readonly file: string;

  constructor(extensionId: string, file: string, message: string) {
    super(message);
    this.extensionId = extensionId;
    this.file = file;
  }
}
