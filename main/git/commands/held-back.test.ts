// Secrets that must not be pushed.

import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { hold } from '../checkout/hold'
import { lockedGit } from '../checkout/queue'
import { gitProject } from '../for-tests'
import { bringToBase } from '../stage-branches/bring'
import { GitError } from './git-error'
import { secretToHoldBack, setSecretsLoader } from './held-back'
import { localRef } from './refs'

/** Until the test ends, these are the secrets that may not be pushed. */
function keepSecret(...secrets: { name: string; value: string }[]): void {
  // Takes the place of the loader from an earlier call, so a test has to pass all of its secrets
  // at once.
  setSecretsLoader(async () => secrets)
  // Otherwise the tests that follow would search for this one's secrets too.
  onTestFinished(() => setSecretsLoader(async () => []))
}

test('what git can’t look through isn’t taken for free of secrets', async () => {
  keepSecret({ name: 'STRIPE_KEY', value: 'sk-live-0123456789' })
  const shop = gitProject()
  shop.commit('pay.js', 'const key = "sk-live-0123456789"\n')
  // A function, since the same search runs again after the repository has lost a file.
  const findSecret = () => lockedGit(shop.checkout, handle => secretToHoldBack(handle, localRef('main')))

  expect(await findSecret()).toMatchObject({ what: 'pay.js has the value of STRIPE_KEY' })

  // A part of the repository is missing.
  const blob = shop.git('rev-parse', 'HEAD:pay.js')
  // Git keeps a loose object in a folder named by the first two characters of its hash: "ab12…" is
  // objects/ab/12….
  rmSync(join(shop.path, '.git/objects', blob.slice(0, 2), blob.slice(2)))
  // It has to throw: an answer here would look like that of a finished search.
  await expect(findSecret()).rejects.toThrow(GitError)
})

test('a stage goes back to before a secret on its own line, and keeps what the base branch has brought', async () => {
  const ofUser = 'pw-0123456789'
  const ofAgent = 'sk-live-0123456789'
  // Both go by the same name, so only the value tells which one was found.
  keepSecret({ name: 'KEY', value: ofUser }, { name: 'KEY', value: ofAgent })
  const shop = gitProject()
  await hold(shop.stage(7), {}, async tree => {
    // Commits a file on another branch and merges that into the stage. With `--no-ff` there is a
    // merge commit in any case, and the stage is checked out again at the end.
    const mergeFrom = (branch: string, file: string, value: string) => {
      shop.git('switch', '--quiet', branch)
      shop.commit(file, `key: ${value}\n`)
      shop.git('switch', '--quiet', tree.branch)
      shop.git('merge', '--quiet', '--no-ff', '--no-edit', branch)
    }

    shop.commit('shop.js', 'sell()\n')
    shop.git('push', '--quiet', 'origin', tree.branch)
    mergeFrom('main', 'compose.yaml', ofUser)
    expect(await tree.takeBackSecrets()).toBeNull()

    // Taken after the merge from main: going back any further would lose what that merge brought,
    // and fail the last check.
    const before = shop.git('rev-parse', 'HEAD')
    // `main~1` is main before compose.yaml, so this branch brings the agent's value and not the
    // user's.
    shop.git('branch', 'agents-own', 'main~1')
    mergeFrom('agents-own', 'pay.yaml', ofAgent)
    expect(await tree.takeBackSecrets()).toEqual({ before, files: ['pay.yaml'] })
    expect(shop.git('rev-parse', 'HEAD')).toBe(before)
  })
})

// Names that git writes in a special way: it puts letters beyond ASCII in quotes by default, and
// ends a name that has a space with a tab in a diff's header.
test.each(['compose.yaml', 'my compose.yaml', 'configuração.yaml'])(
  'what everybody can read on another branch may be pushed with this one, as after a merge that was taken back: %s',
  async file => {
    const published = 'pw-0123456789'
    const secret = 'sk-live-0123456789'
    keepSecret({ name: 'KEY', value: published }, { name: 'KEY', value: secret })
    const shop = gitProject()
    await hold(shop.stage(7), {}, async tree => {
      shop.commit('pay.js', secret)
      shop.git('switch', '--quiet', 'main')
      shop.commit(file, published)
      shop.git('push', '--quiet', 'origin', 'main')
      shop.git('switch', '--quiet', tree.branch)
      shop.git('merge', '--quiet', '--no-edit', 'main')
      // The list has to match in length and order, even with `toMatchObject`.
      expect(await tree.takeBackSecrets()).toMatchObject({ files: [file, 'pay.js'] })

      // Replaces the stage's own secret. The other value is on the pushed main already, so nothing
      // is left to hold back.
      shop.commit('pay.js', 'process.env.KEY')
      expect(await tree.takeBackSecrets()).toBeNull()
    })
  },
)

// In a diff, an added "++ sk-live…" becomes "+++ sk-live…", just like the header that names a
// file. A lone "\r" ends no line for git, so only "one" would have the "+" if the diff were split
// there.
test.each([
  ['a line that begins like the name of a file', '++ %'],
  ['a file whose lines end as on old computers', 'one\r%\rtwo'],
])('a secret is found in %s, and said to be where it is', async (_, text) => {
  const secret = 'sk-live-0123456789'
  keepSecret({ name: 'KEY', value: secret })
  const shop = gitProject()
  shop.commit('notes.txt', `${text.replace('%', secret)}\n`)
  expect(await lockedGit(shop.checkout, handle => secretToHoldBack(handle, 'main'))).toMatchObject({
    what: 'notes.txt has the value of KEY',
  })
})

test('a secret is found in a file whose differences git isn’t to show', async () => {
  const secret = 'sk-live-0123456789'
  keepSecret({ name: 'KEY', value: secret })
  const shop = gitProject()
  // With `-diff`, git treats these files as binary, and a plain diff says only that they differ,
  // without their lines.
  shop.commit('.gitattributes', 'dist/** -diff\n')
  shop.commit('dist/app.js', `pay("${secret}")\n`)
  expect(await lockedGit(shop.checkout, handle => secretToHoldBack(handle, 'main'))).toMatchObject({
    what: 'dist/app.js has the value of KEY',
  })
})

test('what the base branch has itself keeps no other work from being merged', async () => {
  const ofUser = 'pw-0123456789'
  const ofAgent = 'sk-live-0123456789'
  keepSecret({ name: 'KEY', value: ofUser }, { name: 'KEY', value: ofAgent })
  const shop = gitProject()
  shop.commit('compose.yaml', `key: ${ofUser}\n`)
  shop.git('push', '--quiet')

  // Each branch starts from main, and so has the user's value in compose.yaml without having added
  // it.
  const merge = (branch: string, file: string, content: string) => {
    shop.git('switch', '--quiet', '--create', branch, 'main')
    shop.commit(file, content)
    const commit = shop.git('rev-parse', 'HEAD')
    const options = { commit, branch, base: 'main', paragraphs: [`Merge ${branch}`], again: 'retry' }
    return lockedGit(shop.checkout, handle => bringToBase(handle, shop.stage(7), options))
  }

  expect(shop.git('show', `${await merge('work', 'shop.js', 'sell()\n')}:shop.js`)).toBe('sell()')
  // Shows that the search still runs on this path: the error names pay.js, not the compose.yaml
  // that came from main.
  await expect(merge('leak', 'pay.js', ofAgent)).rejects.toThrow('pay.js has the value of KEY')
})
