import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'

/** Follows no link that took the file's place, and doesn't wait at a pipe for somebody to write. */
const MODE = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

/** For reading. Whether it is a file at all has to be asked of what was opened. */
export const openPlain = (path: string): Promise<FileHandle> => open(path, MODE)
