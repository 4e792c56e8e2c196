// What agents did is counted by the services, and the user takes it along as files.

import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { openDatabase } from '../../services/storage/database'
import { textsIn } from '../../services/team/metrics/for-tests'
import { openWorld, signIn, startApplication, type World } from './application'
import { picture } from './picture'

const HOUR_MS = 3_600_000

/** Stands in for the system's dialog that asks where to save. */
function installSaveDialog({ folder }: World) {
  // The folder is made without the recursive option, so this can be called once for each world; a
  // second call would throw.
  const programs = join(folder, 'programs')
  const answer = join(folder, 'answer')
  mkdirSync(programs)
  // The script reads the answer file each time it runs, so a new choice takes effect without a
  // restart. Before the first choice there is no such file, and the script fails.
  writeFileSync(join(programs, 'zenity'), `#!/bin/sh\ncat '${answer}'\n`)
  chmodSync(join(programs, 'zenity'), 0o755)
  // The folder comes first in PATH, so this program is found before one of the same name that is
  // installed on the computer.
  return {
    env: { PATH: [programs, process.env.PATH].join(delimiter) },
    /** From now on, the user picks this path. */
    choose: (path: string) => writeFileSync(answer, path),
  }
}

/** Stores what agents have done for the first stage: three turns, of which one has failed. */
async function addTurns({ folder }: World, projectId: string) {
  // Writes straight into the database file of the services, past the application, which is already
  // running. The connection is closed again as soon as the rows are in.
  const db = await openDatabase(join(folder, 'services', 'data.db'))
  // The error alone decides the status: a text makes the turn a failed one, null a successful one.
  const turn = (hoursAgo: number, error: string | null) => ({
    run_id: 'run_1',
    project_id: projectId,
    stage_number: 1,
    agent: 'claude_code',
    model: 'large',
    task_id: null,
    finished_at: new Date(Date.now() - hoursAgo * HOUR_MS).toISOString(),
    duration_ms: 90_000,
    status: error ? ('failed' as const) : ('succeeded' as const),
    error,
    tokens: 12_400,
    cost_usd: 0.5,
  })
  // The turns lie 0, 30 and 30 hours back, so they fall on more than one day and all within the
  // last 7 days. Two of the three succeeded.
  await db
    .insertInto('agent_turns')
    .values([turn(0, null), turn(30, null), turn(30, 'It ran out of memory.')])
    .execute()
  await db.destroy()
}

test('a project’s figures are seen, and saved as a report and a table', async () => {
  const world = await openWorld()
  // This has to come before the start, because the application gets the changed PATH only as it is
  // started.
  const dialog = installSaveDialog(world)
  const application = await startApplication({ world, env: dialog.env })
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })

  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('heading', { name: 'No projects yet' }).waitFor()

  const created = await page.evaluate(() =>
    window.plovin!.pipeline.createProject({
      name: 'Tidewatch',
      premise: 'Warn of storm and tide.',
      template: 'standard',
      source: {
        mode: 'existing',
        repositoryName: 'halden/tidewatch',
        repositoryUrl: 'https://github.com/halden/tidewatch',
      },
    }),
  )
  // A refusal comes back as a value and doesn't throw, so it is turned into an error here, with
  // its message.
  if (!created.ok) throw new Error(created.error.message)

  // The project was made through the window's API and not with the page's own form. Going away and
  // coming back opens the list anew.
  await page.getByRole('link', { name: 'Templates' }).click()
  await page.getByRole('link', { name: 'Projects' }).click()
  await button('Open').click()

  await page.getByRole('link', { name: 'Diviz Uzaduza' }).click()
  await page.getByText('No agent ran in the last 14 days.').waitFor()
  await picture(page, 'metrics-none')

  // The turns are added only after the empty page has been seen. Choosing another period then
  // makes the page show other figures.
  await addTurns(world, created.data.id)
  await page.getByRole('radio', { name: '7d' }).click()
  await page.getByRole('row', { name: 'Claude Code Coding agent · stage 01 large 3' }).waitFor()
  await page.getByText('3 runs in the last 7 days').waitFor()
  await picture(page, 'metrics')

  const report = join(world.folder, 'report.pdf')
  dialog.choose(report)
  await button('Generate report').click()
  await page.getByText(`Saved Agent performance to ${report}`).waitFor()
  expect(textsIn(readFileSync(report))).toContain('Claude Code')
  await button('Download Agent performance').waitFor()

  const table = join(world.folder, 'table.csv')
  dialog.choose(table)
  await button('Export CSV').click()
  await page.getByText(`Exported the metrics to ${table}`).waitFor()
  // Of three turns two succeeded: 2 / 3 is 66.7 %, rounded to one decimal.
  expect(readFileSync(table, 'utf8')).toContain('Success rate (%),66.7,')

  // Nobody has made the folder "nowhere", so saving has to fail, and the page has to say why.
  dialog.choose(join(world.folder, 'nowhere', 'report.pdf'))
  await button('Download Agent performance').click()
  await page.getByText(/^Couldn’t save tidewatch-performance-.*\.pdf: That folder doesn’t exist\.$/).waitFor()
  await picture(page, 'metrics-failed')

  expect(await application.quit()).toBe(0)
  // The failed save above is told to the user, but must not be logged as an error.
  expect(application.log().filter(event => event.level === 'error')).toEqual([])
})
