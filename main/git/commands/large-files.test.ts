/*
 * Runs a stage's commit and a switch to another stage against a small shell program that takes the
 * place of git-lfs. Its `clean` leaves only an id in the commit and puts the content into a folder
 * of the repository, from which `smudge` reads it back. `push` and `fetch` copy that folder to and
 * from the store, and do so only with a token. A missing copy therefore shows up as soon as a file
 * is checked out elsewhere.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { setRepositories } from '../checkout-types'
import { gitProject, type workTree } from '../for-tests'
import { commitStage } from '../stage-branches/commit'
import { enterStage } from '../stage-branches/enter'
import { noteOf } from '../stage-branches/notes'

/**
 * Keeps the contents of large files in a folder beside the remote. Only pushing and fetching may have the token that opens it: where
 * a filter gets it, the program leaves a mark.
 */
const PROGRAM = `#!/bin/sh
here="$(git rev-parse --git-common-dir)/large"
mkdir -p "$here" "$STORE"
token="$(git config large.token)"
case "$1" in
  clean) [ -z "$token" ] || touch "$STORE.leaked"
    cat > "$here/new"; id="$(git hash-object --no-filters "$here/new")"; mv "$here/new" "$here/$id"; echo "$id" ;;
  smudge) [ -z "$token" ] || touch "$STORE.leaked"
    read id; cat "$here/$id" ;;
  push) [ "$token" ] && cp -R "$here/." "$STORE" ;;
  fetch) [ "$token" ] && cp -R "$STORE/." "$here" ;;
esac
`

test('files that are kept beside git go to the remote before the branch, and are here before a switch needs them', async () => {
  const shop = gitProject()
  const bin = join(shop.folder, 'bin')
  const store = join(shop.folder, 'store')
  mkdirSync(bin)
  writeFileSync(join(bin, 'git-lfs'), PROGRAM, { mode: 0o755 })
  // Stands first in the path, so that git finds this program before an installed one.
  vi.stubEnv('PATH', bin + delimiter + process.env.PATH)
  vi.stubEnv('STORE', store)

  const setUpProgram = ({ git }: ReturnType<typeof workTree>) => {
    for (const filter of ['clean', 'smudge']) git('config', `filter.lfs.${filter}`, `git-lfs ${filter}`)
    // Makes git fail when a filter fails, as `smudge` does for an id whose content isn't here.
    git('config', 'filter.lfs.required', 'true')
  }
  setUpProgram(shop)
  setRepositories({ ...shop.repositories, remoteSettings: async () => ({ 'large.token': 'a-token' }) })

  const branch = await enterStage(shop.stage(6))
  shop.make('.gitattributes', '*.png filter=lfs\n')
  shop.make('logo.png', 'A logo')
  await commitStage(shop.stage(6), { subject: 'docs: the logo' })
  expect(noteOf('p1', 6).error).toBeNull()

  const colleague = shop.colleague()
  setUpProgram(colleague)

  // The token goes to single commands. In the colleague's config, their own filters would see it
  // and leave the mark, too.
  const gitWithToken = (...args: string[]) => colleague.git('-c', 'large.token=theirs', ...args)
  gitWithToken('lfs', 'fetch', 'origin')
  colleague.git('switch', '--quiet', branch)
  expect(colleague.read('logo.png')).toBe('A logo')

  colleague.git('switch', '--quiet', 'main')
  colleague.write('.gitattributes', '*.png filter=lfs\n')
  colleague.commit('plan.png', 'A plan')

  gitWithToken('lfs', 'push', 'origin', 'main')
  colleague.git('push', '--quiet')

  await enterStage(shop.stage(7))
  expect(shop.read('plan.png')).toBe('A plan')
  // Comes last, since a filter run in any step above could have left the mark.
  expect(existsSync(`${store}.leaked`)).toBe(false)
})
