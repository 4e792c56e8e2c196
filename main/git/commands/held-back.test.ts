import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { lockedGit } from '../checkout/queue'
import { gitProject } from '../for-tests'
import { GitError } from './git-error'
import { heldBack, onPushing } from './held-back'
import { localRef } from './refs'

test('what git can’t look through isn’t taken for free of secrets', async () => {
  onPushing(async () => [{ name: 'STRIPE_KEY', value: 'sk-live-0123456789' }])
  onTestFinished(() => onPushing(async () => []))
  const shop = gitProject()
  shop.commit('pay.js', 'const key = "sk-live-0123456789"\n')
  const look = () => lockedGit(shop.checkout, handle => heldBack(handle, localRef('main')))
  expect(await look()).toMatchObject({ what: 'pay.js has the value of STRIPE_KEY' })
  const blob = shop.git('rev-parse', 'HEAD:pay.js')
  rmSync(join(shop.path, '.git/objects', blob.slice(0, 2), blob.slice(2)))
  await expect(look()).rejects.toThrow(GitError)
})
