// Ends the application where it hurts most. After each start the user does what the screen offers them, and nothing that was
// found has vanished, nor is anything green that hasn't run on the code as it is.

import { expect, test } from 'vitest'
import { type ApplicationOptions, Died, startApplication } from '../whole-applications'
import type { Stage07View } from './records'
import { builtShop, QUICK } from './run/for-tests'

/** A package that ends the application, and the installation itself, in the middle of it. Once. */
const HOOK = {
  name: 'hook',
  version: '1.0.0',
  scripts: { postinstall: 'test -e ~/died || { touch ~/died; kill -9 $DYING_APPLICATION $PPID; }' },
}

test('a kill during the install, before a check has its result, or behind a fix’s commit or an approval costs one click', async () => {
  const t = await builtShop(
    {
      'pay.js': 'debugger\n',
      'hook/package.json': JSON.stringify(HOOK),
    },
    QUICK,
  )
  const shop = JSON.parse(t.seed.read('package.json'))
  shop.devDependencies.hook = 'file:hook'
  shop.allowScripts = { 'file:hook': true }
  t.seed.commit('package.json', JSON.stringify(shop))
  t.seed.git('push', '--quiet')
  t.planTurn(/Unexpected 'debugger'/, [{ write: 'pay.js', content: '' }, { say: 'COMMIT: fix: go on' }])

  /** What the user sees after a start, and does. */
  const start = async (options?: ApplicationOptions) => {
    const app = await startApplication(t, options)
    const view = await app.view('testing')
    const act = async (operation: string, ...args: unknown[]) => {
      await app.ask(`testing.${operation}`, t.id, ...args)
      return app.idle('testing')
    }
    return { ...app, seen: view, act }
  }
  const first = await startApplication(t)
  await expect(first.idle('testing')).rejects.toThrow(Died)

  const second = await start({ diesBy: { requests: /^POST .*\/findings$/ }, diesAt: 2 })
  expect(second.seen).toMatchObject({ phase: 'interrupted', error: null })
  await expect(second.act('resume')).rejects.toThrow(Died)

  const third = await start()
  expect(lintOf(third.seen)).toEqual({ status: 'queued', findings: ['no-debugger: open'] })
  const { phase, error, ...found } = await third.act('resume')
  expect([phase, error, lintOf(found)]).toEqual([
    'review',
    null,
    { status: 'failed', findings: ['no-debugger: open'] },
  ])
  third.end()

  const fourth = await start({ diesBy: { program: 'git', calls: /(^| )commit -/ }, diesAt: 2 })
  await expect(fourth.act('fix', fourth.seen.checks[0]?.findings[0]?.id)).rejects.toThrow(Died)
  const branch = 'plovin/stage-07-testing'
  expect(t.checkout.subjects(branch)[0]).toBe('fix: go on')

  const last = await start()
  // The other checks have passed on the code before.
  expect(last.seen).toMatchObject({ phase: 'interrupted', approves: null, openFindings: 2 })
  const mended = await last.act('resume')
  expect([mended.phase, lintOf(mended)]).toEqual(['review', { status: 'passed', findings: [] }])
  expect(mended.runs).toHaveLength(4)
  expect(t.remote.subjects(branch).filter(subject => subject === 'fix: go on')).toHaveLength(1)

  const open = mended.checks.flatMap(({ findings }) => findings.map(({ id }) => id))
  await last.act('dismissMany', open, 'Later')
  last.end()
  // Behind the approval, and before the merge.
  const approving = await start({ diesBy: { requests: /\/approve$/ }, diesAt: 2 })
  await expect(approving.act('approve', 'Go', approving.seen.approves?.mark)).rejects.toThrow(Died)
  expect(t.remote.subjects('main')).not.toContain('fix: go on')
  expect((await start()).seen).toMatchObject({ phase: 'approved', error: null })
  await expect.poll(() => t.remote.subjects('main')).toContain('fix: go on')
})

const FOUND = { blocking: true, severity: 'high', kind: 'bug', title: 'Pays twice', file: 'pay.js', line: 1 }

test('a review that was cut off behind its agent’s answer isn’t paid for twice', async () => {
  const t = await builtShop({ 'package.json': '{}' })
  const answer = JSON.stringify({ requirements: [], findings: [FOUND], suggestions: [], summary: 'One bug.' })
  t.planTurn(/the reviewer of stage 07/, [{ read: 'pay.js' }, { say: `\`\`\`json\n${answer}\n\`\`\`` }])
  // Before the seventh: six other checks have something to say of this shop.
  const dying = await startApplication(t, { diesBy: { requests: /^POST .*\/findings$/ }, diesAt: 13 })
  await expect(dying.idle('testing')).rejects.toThrow(Died)
  expect(t.turns()).toHaveLength(1)
  const app = await startApplication(t)
  await app.view('testing')
  await app.ask('testing.resume', t.id)
  const { phase, checks } = await app.idle('testing')
  expect([phase, checks.at(-1)?.findings]).toMatchObject(['review', [{ title: 'Pays twice' }]])
  expect(t.turns()).toHaveLength(1)
})

const lintOf = ({ checks }: Pick<Stage07View, 'checks'>) => {
  const { status, findings } = checks.find(({ key }) => key === 'lint')!
  return { status, findings: findings.map(({ rule, resolution }) => `${rule}: ${resolution}`) }
}
