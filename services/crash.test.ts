/*
 * Kills a server process in the middle of its work and compares what a new process finds with what
 * the old one had confirmed. Three writers run side by side, for log lines, run states and
 * uploads, and note in `confirmed` only what has been answered. After the restart, everything
 * noted must be there. Whatever else is there must be complete, since a request can be carried out
 * without its answer arriving.
 */
import { createHash, randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, inject, onTestFinished, test } from 'vitest'
import type { Artifact, Run, RunLogLine, Stage } from '../main/session/records'
import { emptyPostgres } from './for-tests/postgres'
import { firstPerson, type ServerProcess, serverProcess } from './for-tests/process'
import { NEW_PROJECT } from './pipeline/for-tests'

const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

/** What a stage says while its newest run is in this state. */
const STAGE_OF: Partial<Record<Run['status'], Stage['status']>> = {
  queued: 'queued',
  running: 'running',
  needs_review: 'needs_review',
}

test('a server that is killed keeps what it has confirmed, and nothing by halves', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'crash-'))
  const postgres = inject('postgres')
  const database = postgres ? await emptyPostgres(postgres) : null
  const servers: ServerProcess[] = []
  onTestFinished(async () => {
    await Promise.all(servers.map(one => one.kill()))
    await database?.drop()
    rmSync(folder, { recursive: true, force: true })
  })
  const serve = async () => {
    const started = await serverProcess(folder, database?.url)
    servers.push(started)
    return started
  }
  // Replaced after the crash. `ask` reads the variable at each call, so its later requests go to
  // the new process.
  let server = await serve()
  const headers = await firstPerson(server.addresses)
  const ask = async <T>(method: string, path: string, body?: unknown): Promise<T> => {
    const response = await fetch(server.addresses.PLOVIN_PIPELINE_API_URL + path, {
      method,
      headers,
      ...(body !== undefined && { body: JSON.stringify(body) }),
    })
    const answer = await response.json()
    if (!response.ok) throw new Error(`${method} ${path}: ${JSON.stringify(answer.error)}`)
    return answer.data
  }
  const { id } = await ask<{ id: string }>('POST', '/projects', NEW_PROJECT)
  const project = `/projects/${id}`
  const start = () => ask<Run>('POST', `${project}/stages/1/runs`, { trigger: 'user' })
  const logged = await start()

  // The least that must survive. Each writer adds to it after the answer, not before the request.
  const confirmed = { lines: 0, runs: new Map<string, Run['status']>(), files: new Map<string, string>() }
  const streams = {
    async log(turn: number) {
      // The text tells where a line belongs: the line with `seq` 5 is the second of the second
      // turn, "1.1".
      const chunks = [0, 1, 2].map(part => ({ stream: 'stdout', text: `${turn}.${part}`, ts: 'now' }))
      confirmed.lines = (
        await ask<{ lastSeq: number }>('POST', `/runs/${logged.id}/logs`, { chunks })
      ).lastSeq
    },
    async states() {
      const run = await start()
      confirmed.runs.set(run.id, 'queued')
      for (const status of ['running', 'needs_review'] as const) {
        await ask('PATCH', `/runs/${run.id}`, { status })
        confirmed.runs.set(run.id, status)
      }
    },
    async uploads(turn: number) {
      const bytes = randomBytes(500_000)
      const file = { fileName: `${turn}.bin`, contentType: 'application/octet-stream' }
      const ticket = await ask<{ uploadUrl: string; blobId: string }>('POST', '/artifacts/uploads', {
        ...file,
        sizeBytes: bytes.length,
      })
      const sent = await fetch(ticket.uploadUrl, { method: 'PUT', body: bytes })
      if (!sent.ok) throw new Error(`The upload was refused with ${sent.status}.`)
      const body = { ...file, stageNumber: 1, blobId: ticket.blobId }
      // The bytes are already stored by now, but the file counts as confirmed only when its
      // artifact has been answered.
      const { id: artifact } = await ask<Artifact>('POST', `${project}/artifacts`, body)
      confirmed.files.set(artifact, sha256(bytes))
    },
  }

  let killed = false
  // Each writer waits for its own turn to end before the next, while the three overlap with each
  // other. So the kill can hit any step of any of them.
  const writing = Object.values(streams).map(async write => {
    for (let turn = 0; !killed; turn++) {
      // Before the kill an error is a real failure. Afterwards it is expected, because the
      // connection breaks under the request.
      await write(turn).catch(error => {
        if (!killed) throw error
      })
    }
  })
  const enough = () => confirmed.lines >= 30 && confirmed.runs.size >= 3 && confirmed.files.size >= 3
  // The writers are in the race so that an error in one of them ends the test at once. Otherwise
  // this loop could wait forever for a count that no longer grows.
  while (!enough()) await Promise.race([...writing, new Promise(resolve => setTimeout(resolve, 5))])
  // Set before the kill, or the requests that it breaks off would count as failures.
  killed = true
  await server.kill()
  await Promise.all(writing)
  server = await serve()

  const lines: RunLogLine[] = await ask('GET', `/runs/${logged.id}/logs?limit=1000`)
  expect(lines.length).toBeGreaterThanOrEqual(confirmed.lines)
  // The expected length is rounded up to whole turns of three. With 31 lines kept, 33 are expected
  // and the test fails: a request's lines are stored together or not at all.
  expect(lines.map(({ seq, text }) => [seq, text])).toEqual(
    Array.from({ length: Math.ceil(lines.length / 3) * 3 }, (_, at) => [
      at + 1,
      `${Math.floor(at / 3)}.${at % 3}`,
    ]),
  )

  const runs: Run[] = await ask('GET', `${project}/stages/1/runs?limit=100`)
  const [newest, ...older] = runs
  for (const [run, status] of confirmed.runs) {
    const kept = runs.find(one => one.id === run)?.status
    // A newer run closes the one before it, and the last request may have been carried out without an answer.
    expect(kept && ['queued', 'running', 'needs_review'].indexOf(kept)).toBeGreaterThanOrEqual(
      ['queued', 'running', 'needs_review'].indexOf(status),
    )
  }
  // The run that takes the log lines is among the older ones, since the first turn of `states`
  // starts a newer run in the same stage.
  expect(older.filter(({ status }) => status === 'queued' || status === 'running')).toEqual([])
  const [stage] = await ask<Stage[]>('GET', `${project}/stages`)
  expect(stage).toMatchObject({ currentRunId: newest?.id, status: newest && STAGE_OF[newest.status] })

  const artifacts: Artifact[] = await ask('GET', `${project}/artifacts`)
  // This covers artifacts that were never confirmed too: one that is listed must have its whole
  // content.
  for (const artifact of artifacts) {
    const content = await fetch(
      `${server.addresses.PLOVIN_PIPELINE_API_URL}/artifacts/${artifact.id}/content`,
      { headers },
    )
    expect(sha256(new Uint8Array(await content.arrayBuffer()))).toBe(artifact.checksum)
  }
  const kept = new Map(artifacts.map(artifact => [artifact.id, artifact.checksum]))
  for (const [artifact, checksum] of confirmed.files) expect(kept.get(artifact)).toBe(checksum)
})
