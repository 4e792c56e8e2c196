// Starts the process that answers every other request in the tests of the services on PostgreSQL.

import type { TestProject } from 'vitest/node'
import { startProcess } from '../services/for-tests/process'

export default async function startSecondServer(project: TestProject) {
  const start = async () => {
    const { process, message } = await startProcess<number>('second-entry.ts')
    project.provide('secondServer', message)
    return process
  }
  let server = await start()

  // A running process keeps the code that it was started with.
  project.onTestsRerun(async () => {
    server.kill()
    server = await start()
  })
  return () => void server.kill()
}
