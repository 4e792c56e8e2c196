import { expect, test } from 'vitest'
import { removeOld } from './deleted'
import { NEW_PROJECT, testProject } from './for-tests'

test('a month after a project was deleted, its logs and files are gone, and nobody else’s', async () => {
  const { house, clock, builder, id } = await testProject()
  const other = (await builder('POST', '/projects', NEW_PROJECT)).data.id
  const logs: string[] = []
  for (const project of [id, other]) {
    const run = (await builder('POST', `/projects/${project}/stages/1/runs`, { trigger: 'user' })).data.id
    logs.push(run)
    const chunks = Array(5000).fill({ stream: 'stdout', text: 'said', ts: 'now' })
    await builder('POST', `/runs/${run}/logs`, { chunks })
    const file = { stageNumber: 1, fileName: 'a.md', contentType: 'text/markdown', content: 'text' }
    await builder('POST', `/projects/${project}/artifacts`, file)
  }
  await builder('DELETE', `/projects/${id}`)

  const left = async () => {
    await removeOld(house, new AbortController().signal)
    const lines = await house.db.selectFrom('run_logs').select('run_id').distinct().execute()
    // Not left for the next upload to remove, which would wait for all of them.
    const files = await house.db.selectFrom('contents').select('id').execute()
    return { logs: lines.map(({ run_id }) => run_id).sort(), files: files.length }
  }
  expect(await left()).toEqual({ logs: logs.toSorted(), files: 2 })
  clock.now = new Date(clock.now.getTime() + 31 * 24 * 60 * 60_000)
  expect(await left()).toEqual({ logs: [logs[1]], files: 1 })
})
