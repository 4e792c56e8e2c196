// Opens a file that somebody else may replace at any time.

import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'

/** A link in the file's place isn't followed, and a pipe is opened without waiting for somebody to write into it. */
const MODE = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

/** Opens the file for reading. The caller has to check with `stat()` that it is a file at all. */
export const openPlain = (path: string): Promise<FileHandle> => open(path, MODE)
