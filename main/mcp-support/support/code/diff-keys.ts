// Finds out which of the compared files hold a private key, or did so before. A patch alone doesn't tell, because it can be a piece
// from the middle of the key.

import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { PRIVATE_KEY_PATTERN } from '../../../../common/private-keys'
import { checkAborted } from '../tools/arguments'
import { confine, literal } from './confine'
import { batches } from './diff-patches'
import { fileHasPrivateKey } from './private-key'
import { entriesOf, gitFailure, type ReadGit } from './read-git'

/** Which of the paths hold a private key in a commit or in the index. */
export async function storedKeyFiles(
  git: ReadGit,
  commit: string | 'index',
  paths: readonly string[],
): Promise<string[]> {
  const keyFiles: string[] = []
  for (const batch of batches(paths)) {
    const options = [
      '-l',
      '-z',
      '-a',
      '--full-name',
      '--no-textconv',
      '--no-recurse-submodules',
      '--no-color',
    ]
    const where = commit === 'index' ? '--cached' : commit
    const pattern = ['-E', '-e', PRIVATE_KEY_PATTERN]
    const result = await git('grep', ...options, ...pattern, where, '--', ...batch.map(literal))
    if (result.code > 1) throw gitFailure('grep', result)
    // In a commit, git puts its name in front of each path: "1a2b3c:config/key.txt".
    const start = commit === 'index' ? 0 : `${commit}:`.length
    keyFiles.push(...entriesOf(result.stdout).map(entry => entry.slice(start)))
  }
  return keyFiles
}

/** Which of the paths hold a private key in the work tree, committed or not. */
export async function keyFilesInFolder(
  root: string,
  paths: readonly string[],
  signal: AbortSignal,
): Promise<string[]> {
  const keyFiles: string[] = []
  for (const path of paths) {
    checkAborted(signal)
    if (await holdsKeyInFolder(root, path)) keyFiles.push(path)
  }
  return keyFiles
}

/** Only for a file that is there. For links and for files that are gone, git's patch has no content that could be a key. */
async function holdsKeyInFolder(root: string, path: string): Promise<boolean> {
  const place = await confine(root, path).catch(() => null)
  const entry = place && (await lstat(join(root, path)).catch(() => null))
  return !!place && !!entry?.isFile() && fileHasPrivateKey(place.abs)
}
