// Runs batch files on Windows, where only the command interpreter can, with their arguments unharmed.

import { win32 } from 'node:path'

/** Characters with a meaning of their own for the command interpreter. A "^" before them takes it away. */
const META = /[()[\]%!^"`<>&|;, *?]/g

export const isBatchFile = (file: string): boolean => /\.(?:cmd|bat)$/i.test(file)

/** The interpreter's arguments for running the file. They are quoted already, and have to be passed on verbatim. */
export function batchCommand(file: string, args: readonly string[]): string[] {
  // The interpreter drops all that follows a line break, other arguments too.
  if (args.some(arg => /[\r\n]/.test(arg))) {
    throw new Error(`${win32.basename(file)} can’t be given a text of several lines.`)
  }
  const line = [win32.normalize(file).replace(META, '^$&'), ...args.map(escapeArg)].join(' ')
  return ['/d', '/s', '/c', `"${line}"`]
}

/** Quoted for the program, then escaped twice: once for the interpreter, once for the batch file's own call. */
export function escapeArg(arg: string): string {
  const quoted = `"${arg.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
  return quoted.replace(META, '^$&').replace(META, '^$&')
}
