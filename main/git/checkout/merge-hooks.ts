// Runs the repository's own hooks for merges also in a spare work tree, with the packages that are installed in the folder.
// Servers may ask for what hooks write into commits, and people rely on what they forbid.

import { access, constants, mkdir, symlink, writeFile } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'
import { shellQuoted } from '../../core/process'
import { type CheckoutHandle, git, must } from '../commands/git'
import { exists } from '../exists'
import { withSettings } from '../token-env'

/** Hooks that run after a merge or a checkout aren't among them: they run in the folder when the outcome arrives there. */
const HOOKS = ['pre-merge-commit', 'prepare-commit-msg', 'commit-msg']

const PACKAGES = 'node_modules'

const hooksFolder = ({ gitDir }: CheckoutHandle) => join(gitDir, 'hooks')
const excludesFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'excludes')

/** Makes the hooks of `folder` available in the spare work tree `place`. */
export async function lendMergeHooks(folder: CheckoutHandle, place: CheckoutHandle): Promise<void> {
  const repositoryHooks = resolve(
    folder.dir,
    (await must(folder, ['rev-parse', '--git-path', 'hooks'])).trim(),
  )
  for (const name of HOOKS) {
    const hook = join(repositoryHooks, name)
    if (!(await isProgram(hook))) continue
    await mkdir(hooksFolder(place), { recursive: true })
    // A script calls the hook in its own place, where it finds the files beside it.
    const script = `#!/bin/sh\nexec ${shellQuoted(hook.replaceAll(sep, '/'))} "$@"\n`
    await writeFile(join(hooksFolder(place), name), script, { mode: 0o755 })
  }
  if (!(await exists(hooksFolder(place)))) return

  // The packages come as a link, which a rule such as "node_modules/" doesn't cover. A hook could add it to the commit.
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

/** The handle of a spare work tree in which the hooks run. Null when the repository has none. */
export async function withMergeHooks(place: CheckoutHandle): Promise<CheckoutHandle | null> {
  if (!(await exists(hooksFolder(place)))) return null
  const settings = { 'core.hooksPath': hooksFolder(place), 'core.excludesFile': excludesFile(place) }
  return { ...place, env: withSettings(place.env, settings) }
}
