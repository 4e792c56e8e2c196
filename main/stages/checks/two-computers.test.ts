// Two people at one test run: only one of them tests, and whoever has lost the run writes nothing more into it.

import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Application, startApplication } from '../whole-applications'
import { builtShop, QUICK } from './run/for-tests'

/** The linter begins to look when its user lets it. */
const CONFIG = `import { existsSync, writeFileSync } from 'node:fs'
writeFileSync(process.env.HOME + '/waits', '')
while (!existsSync(process.env.HOME + '/go')) await new Promise(resolve => setTimeout(resolve, 50))
export default [{ rules: { 'no-debugger': 'error' } }]
`
const BRANCH = 'plovin/stage-07-testing'

test('a run that was taken over or canceled goes on without the first computer', async () => {
  const t = await builtShop({ 'eslint.config.js': CONFIG, 'pay.js': 'debugger\n' }, QUICK)
  const person = await t.colleague()
  const ines = await startApplication(t)
  const ben = await startApplication(t, { person })
  // Counts the commits on the remote branch that deliver a document. If the computer that lost a
  // run still wrote its result, there would be one more of them.
  const documents = () => t.remote.subjects(BRANCH).filter(subject => subject.startsWith('docs(stage-07)'))
  // Lint comes first in the quick suite as well as in the full one, so the first check is the
  // right one either way.
  const lintOf = async (app: Application) => (await app.view('testing', true)).checks[0]
  // Looking at the stage begins what waits there.
  await ines.view('testing')
  // The linter writes `waits` as soon as it loads its config, and then loops until `go` exists in
  // the same home. From here on, her check is held in the middle of its work.
  await expect.poll(() => existsSync(join(t.home, 'waits'))).toBe(true)
  const seen = await ben.view('testing', true)
  expect(seen).toMatchObject({ working: null, phase: 'running', elsewhere: { quietMs: expect.any(Number) } })
  expect(seen.checks[0]).toMatchObject({ key: 'lint', status: 'running' })
  await expect(ben.ask('testing.start', t.id)).rejects.toThrow('Another computer is working')

  // He can't get at the repository: she works on.
  renameSync(t.remote.path, `${t.remote.path}.away`)
  await expect(ben.ask('pipeline:take-over', seen.run?.id)).rejects.toThrow('clone')
  renameSync(`${t.remote.path}.away`, t.remote.path)
  // The same number as before shows that the failed take-over has left the run with her.
  expect((await ben.view('testing', true)).elsewhere?.number).toBe(seen.elsewhere?.number)

  // Only his home gets `go`, so his linter can finish while hers still waits. It has to be there
  // before he resumes, or his check would never end.
  writeFileSync(join(person.env.HOME, 'go'), '')
  await ben.ask('pipeline:take-over', seen.run?.id)
  await ben.ask('testing.resume', t.id)
  const tested = await ben.idle('testing')
  expect(tested).toMatchObject({ phase: 'review', error: null, runs: [{ number: 1 }] })
  // Her linter ends only now, after his result is in. This is the late result that must neither
  // show an error nor add a second document.
  writeFileSync(join(t.home, 'go'), '')
  expect(await ines.idle('testing')).toMatchObject({ phase: 'review', error: null })
  for (const app of [ines, ben]) {
    expect((await lintOf(app))?.findings).toMatchObject([{ rule: 'no-debugger', resolution: 'open' }])
  }
  expect(documents()).toEqual(['docs(stage-07): Build-result.md (run #1)'])

  // A `go` left over would let the next linter through at once, and an old `waits` would end the
  // poll below before that linter has begun.
  for (const home of [t.home, person.env.HOME]) rmSync(join(home, 'go'))
  rmSync(join(t.home, 'waits'))
  await ines.ask('testing.start', t.id)
  await expect.poll(() => existsSync(join(t.home, 'waits'))).toBe(true)
  await ben.ask('pipeline:cancel-run', (await ben.view('testing', true)).run?.id)
  const canceled = { phase: 'not_started', error: null, run: { number: 2, status: 'canceled' } }
  // There is no `go` in her home at this point, so she only becomes idle if the cancellation
  // itself ends the waiting check.
  expect(await ines.idle('testing')).toMatchObject(canceled)
  expect(documents()).toHaveLength(1)

  // Both begin at once.
  for (const home of [t.home, person.env.HOME]) writeFileSync(join(home, 'go'), '')
  // Either of them may be refused, depending on who claims the run first, so a refusal is ignored
  // here.
  await Promise.all([ines, ben].map(app => app.ask('testing.start', t.id).catch(() => {})))
  for (const app of [ines, ben]) await app.idle('testing')
  await expect.poll(async () => (await ben.view('testing', true)).phase).toBe('review')
  // Run 1 was tested and run 2 canceled. Number 3 means that the two starts have led to one run,
  // not to a third and a fourth.
  expect(await ines.view('testing', true)).toMatchObject({ error: null, run: { number: 3 } })
  expect(documents()).toHaveLength(2)

  // Both approve at once: who comes second takes nothing back of it.
  const found = (await ines.view('testing')).checks.flatMap(({ findings }) => findings.map(({ id }) => id))
  await ines.ask('testing.dismissMany', t.id, found, 'Later')
  // Both views are read before anyone approves, so that each approval carries a mark from before
  // the other's.
  const shown = await Promise.all([ines, ben].map(app => app.view('testing')))
  const approve = (app: Application, at: number) =>
    app.ask('testing.approve', t.id, null, shown[at]?.approves?.mark)
  const answers = await Promise.allSettled([ines, ben].map(approve))
  // Sorted, because either one may win.
  expect(answers.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  await expect.poll(() => t.remote.subjects('main')[0]).toMatch(/^Merge stage 07/)
  expect(t.remote.at('main', '.vask/testing/Build-result.md')).toContain('## Approval')
})
