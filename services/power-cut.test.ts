import { join } from 'node:path'
import { afterAll, expect, inject, onTestFinished, test } from 'vitest'
import { makeDisk } from '../test/doubles/disk.mjs'
import { firstPerson, type ServerProcess, serverProcess } from './for-tests/process'
import { NEW_PROJECT } from './pipeline/for-tests'

const disk = inject('postgres') ? null : makeDisk()
afterAll(() => disk?.remove())

test.runIf(disk)('a power cut takes back nothing that was confirmed', async () => {
  const serve = async () => {
    const server = await serverProcess(join(disk?.path ?? '', 'services'))
    onTestFinished(server.kill)
    return server
  }
  const server = await serve()
  const headers = await firstPerson(server.addresses)
  const projects = async ({ addresses }: ServerProcess, init: RequestInit = {}) => {
    const answer = await fetch(`${addresses.PLOVIN_PIPELINE_API_URL}/projects`, { headers, ...init })
    return (await answer.json()).data
  }
  const { id } = await projects(server, { method: 'POST', body: JSON.stringify(NEW_PROJECT) })
  await server.kill()
  await disk?.cut()
  expect(await projects(await serve())).toMatchObject([{ id }])
})
