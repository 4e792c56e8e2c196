// How a server copes with a company whose members all have the application open: each of them asks for news again and
// again, as the application does. `node bench/run.mjs company`, or with another number of members behind it.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sql } from 'kysely'
import { findPostgres } from '../scripts/postgres.mjs'
import { installationKeys } from '../services/accounts/keys'
import { addAccount } from '../services/accounts/links'
import { hashPassword } from '../services/accounts/passwords'
import { signToken } from '../services/accounts/tokens'
import { firstPerson, type ServerProcess, serverProcess } from '../services/for-tests/process'
import { openDatabase } from '../services/storage/database'
import type { Database } from '../services/storage/records'
import type { Tables } from '../services/storage/tables'
import startPostgres from '../test/postgres-server'

const MEMBERS = Number(process.argv[3]) || 1000
const PROJECTS = 200
const MESSAGES = 100_000
const TIME_MS = 30_000
const GOAL_MS = 100
const ASKED = 100
/** PostgreSQL counts its work up once a second. */
const DATABASE_NOTES_MS = 1500

/** What the application asks for by itself, and how often. */
const POLLS: [method: string, path: string, everyMs: number, body?: unknown][] = [
  ['GET', '/projects', 20_000],
  ['GET', '/team', 20_000],
  ['GET', '/team/conversations', 15_000],
  ['PUT', '/team/presence', 60_000, { state: 'active' }],
]

async function measure(database: string): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const server = await serverProcess(folder, database, { team: true })
  try {
    const db = await openDatabase(database)
    await addAccount(db, 'ines@example.com', await hashPassword('correct horse', 2), new Date())
    await db.destroy()
    const url = server.addresses.PLOVIN_PIPELINE_API_URL
    const people = await company(folder, database, url, await firstPerson(server.addresses))
    console.log(`\n${MEMBERS} members, ${PROJECTS} projects, ${MESSAGES} messages`)
    const times = new Map<string, number[]>(POLLS.map(([, path]) => [path, []]))
    await costs(server, database, people)
    let errors = 0
    const end = performance.now() + TIME_MS
    const ask = async (headers: Record<string, string>, [method, path, everyMs, body]: (typeof POLLS)[0]) => {
      // Nobody starts at the same moment.
      await pause(Math.random() * everyMs)
      while (performance.now() < end) {
        const start = performance.now()
        const answer = await fetch(url + path, {
          method,
          headers,
          ...(!!body && { body: JSON.stringify(body) }),
        })
        await answer.arrayBuffer()
        times.get(path)?.push(performance.now() - start)
        if (!answer.ok) errors++
        await pause(start + everyMs - performance.now())
      }
    }
    await Promise.all(people.flatMap(headers => POLLS.map(poll => ask(headers, poll).catch(() => errors++))))
    const all = [...times.values()].flat()
    for (const [path, some] of times) report(path, some)
    report('all', all, `${Math.round((all.length / TIME_MS) * 1000)}/s, ${errors} errors`)
    return errors === 0 && at(all, 0.99) < GOAL_MS
  } finally {
    await server.kill()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Answers the headers of every member's requests. */
async function company(folder: string, database: string, url: string, first: Record<string, string>) {
  for (let number = 1; number <= PROJECTS; number++) {
    const source = { mode: 'create', repositoryName: `acme/project-${number}`, repositoryUrl: '' }
    const project = { name: `Project ${number}`, premise: 'Something to sell.', template: 'standard', source }
    const made = await fetch(`${url}/projects`, {
      method: 'POST',
      headers: first,
      body: JSON.stringify(project),
    })
    const { data } = await made.json()
    const body = JSON.stringify({ projectId: data.id })
    await fetch(`${url}/team/conversations`, { method: 'POST', headers: first, body })
  }

  const db = await openDatabase(database)
  const workspace = first['x-workspace-id'] ?? ''
  const at = new Date().toISOString()
  const people = Array.from({ length: MEMBERS }, (_, index) => ({
    id: `usr_${index}`,
    email: `member${index}@example.com`,
    display_name: `Member ${index}`,
  }))
  const account = {
    password: null,
    is_active: 1,
    two_factor: 0,
    created_at: at,
    last_login_at: null,
  } as const
  await insert(
    db,
    'users',
    people.map(person => ({ ...person, ...account })),
  )
  const session = { kind: 'app', two_factor_at: null, created_at: at } as const
  await insert(
    db,
    'sessions',
    people.map(({ id }) => ({ id: `ses_${id}`, user_id: id, refresh_hash: id, ...session })),
  )
  const joined = {
    workspace_id: workspace,
    role: 'product_builder',
    invited_at: null,
    invite_expires_at: null,
  } as const
  await insert(
    db,
    'members',
    people.map(({ id, email }) => ({ id: `mbr_${id}`, user_id: id, email, joined_at: at, ...joined })),
  )

  const conversations = await db.selectFrom('conversations').select('id').execute()
  const messages = Array.from({ length: MESSAGES }, (_, index) => ({
    id: `msg_${index}`,
    conversation_id: conversations[index % PROJECTS]?.id ?? '',
    number: Math.floor(index / PROJECTS) + 1,
    author_id: `mbr_usr_${index % MEMBERS}`,
    author_name: 'Somebody',
    client_id: `${index}`,
    text: 'How far are you with it? I’d like to have a look.',
    attachments: '[]',
    created_at: at,
  }))
  await insert(db, 'messages', messages)
  for (const { id } of conversations) {
    const last = db
      .selectFrom('messages')
      .select(row => row.fn.max('serial').as('last'))
      .where('conversation_id', '=', id)
    await db.updateTable('conversations').set({ last_message: last }).where('id', '=', id).execute()
  }
  // Everybody has read everything once, and talks to the next one.
  const read = { name: 'Somebody', read_up_to: MESSAGES / 2 } as const
  const direct = people.map((person, index) => ({
    id: `cnv_${index}`,
    both: [person.id, people[(index + 1) % MEMBERS]?.id].map(id => `mbr_${id}`),
  }))
  await insert(
    db,
    'conversations',
    direct.map(({ id, both }) => ({
      id,
      workspace_id: workspace,
      kind: 'direct',
      about: both.toSorted().join(' '),
      project_id: null,
      last_message: null,
      updated_at: at,
    })),
  )
  await insert(db, 'conversation_members', [
    ...people.flatMap(person =>
      conversations.map(({ id }) => ({ conversation_id: id, member_id: `mbr_${person.id}`, ...read })),
    ),
    ...direct.flatMap(({ id, both }) => both.map(member_id => ({ conversation_id: id, member_id, ...read }))),
  ])
  await sql`analyze`.execute(db)
  await db.destroy()

  const house = { keys: installationKeys(folder), now: () => new Date() }
  return Promise.all(
    people.map(async ({ id, email, display_name: displayName }) => ({
      authorization: `Bearer ${await signToken(house, { id, email, displayName }, `ses_${id}`)}`,
      'x-workspace-id': workspace,
      'content-type': 'application/json',
    })),
  )
}

async function insert<Table extends keyof Tables>(
  db: Database,
  table: Table,
  rows: Record<string, unknown>[],
) {
  for (let from = 0; from < rows.length; from += 1000) {
    await db
      .insertInto(table)
      .values(rows.slice(from, from + 1000) as never)
      .execute()
  }
}

/** What one request takes of the processors, which is the same on a machine that has other work. */
async function costs(server: ServerProcess, database: string, people: Record<string, string>[]) {
  const db = await openDatabase(database)
  const spent = async () => ({ server: await server.busyMs(), database: await databaseMs(db) })
  for (const [method, path, , body] of POLLS) {
    const ask = async (headers?: Record<string, string>) => {
      const init = { method, headers, ...(!!body && { body: JSON.stringify(body) }) }
      await (await fetch(server.addresses.PLOVIN_PIPELINE_API_URL + path, init)).arrayBuffer()
    }
    for (const headers of people.slice(0, ASKED)) await ask(headers)
    await pause(DATABASE_NOTES_MS)
    const before = await spent()
    for (const headers of people.slice(-ASKED)) await ask(headers)
    await pause(DATABASE_NOTES_MS)
    const after = await spent()
    const each = (what: keyof typeof before) => ((after[what] - before[what]) / ASKED).toFixed(1)
    console.log(
      `  ${path.padEnd(20)} costs ${each('server')} ms on the server, ${each('database')} ms on the database`,
    )
  }
  await db.destroy()
}

/** How long the database has worked on queries. */
async function databaseMs(db: Database): Promise<number> {
  const { rows } = await sql<{ ms: number }>`
    select active_time as ms from pg_stat_database where datname = current_database()
  `.execute(db)
  return rows[0]?.ms ?? 0
}

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, Math.max(0, ms)))

const at = (times: number[], share: number) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * share)] ?? 0

const report = (what: string, times: number[], more = '') =>
  console.log(
    `  ${what.padEnd(20)} median ${at(times, 0.5).toFixed(0)} ms, 99% ${at(times, 0.99).toFixed(0)} ms  ${more}`,
  )

if (!findPostgres()) throw new Error('PostgreSQL is not installed.')
let address = ''
const stop = await startPostgres({
  provide(_name, value) {
    address = String(value)
  },
})
try {
  if (!(await measure(address))) {
    console.log(`\nMissed: 99% of all answers within ${GOAL_MS} ms, and no errors.`)
    process.exitCode = 1
  }
} finally {
  await stop()
}
