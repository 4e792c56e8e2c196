// The repository's own hooks for merges: servers may ask for what they write, and people rely on what they forbid. They run
// beside the folder too, with the packages that are installed in it.

import { access, constants, mkdir, symlink, writeFile } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'
import { shellQuoted } from '../../core/process'
import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { exists } from '../exists'
import { withSettings } from '../token-env'

/** Those that follow a merge or a checkout run in the folder, where its outcome arrives. */
const HOOKS = ['pre-merge-commit', 'prepare-commit-msg', 'commit-msg']

const PACKAGES = 'node_modules'

const hooksFolder = ({ gitDir }: CheckoutHandle) => join(gitDir, 'hooks')
const excludesFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'excludes')

export async function lendMergeHooks(folder: CheckoutHandle, place: CheckoutHandle): Promise<void> {
  const from = resolve(folder.dir, (await gitOrThrow(folder, ['rev-parse', '--git-path', 'hooks'])).trim())
  for (const name of HOOKS) {
    const hook = join(from, name)
    if (!(await isProgram(hook))) continue
    await mkdir(hooksFolder(place), { recursive: true })
    // Some look for their files beside them, so they keep their place.
    const script = `#!/bin/sh\nexec ${shellQuoted(hook.replaceAll(sep, '/'))} "$@"\n`
    await writeFile(join(hooksFolder(place), name), script, { mode: 0o755 })
  }
  if (!(await exists(hooksFolder(place)))) return
  // A link is no folder to a rule such as "node_modules/", and a hook may add whatever isn't ignored.
  await writeFile(excludesFile(place), `/${PACKAGES}\n`)
  const ignored = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z']
  const { stdout } = await git(folder, [...ignored, '--', PACKAGES])
  if (/^node_modules\/?\0$/.test(stdout)) {
    await symlink(join(folder.dir, PACKAGES), join(place.dir, PACKAGES), 'junction')
  }
}

const isProgram = (file: string): Promise<boolean> =>
  access(file, constants.X_OK).then(
    () => true,
    () => false,
  )

/** Null when the repository has none. */
export async function withMergeHooks(place: CheckoutHandle): Promise<CheckoutHandle | null> {
  if (!(await exists(hooksFolder(place)))) return null
  const settings = { 'core.hooksPath': hooksFolder(place), 'core.excludesFile': excludesFile(place) }
  return { ...place, env: withSettings(place.env, settings) }
}
