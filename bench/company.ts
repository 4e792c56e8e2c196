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
import { quantile } from './figures'

const MEMBERS = Number(process.argv[3]) || 1000
const PROJECTS = 200
const MESSAGES = 100_000
const TIME_MS = 30_000
const GOAL_MS = 100
/** How many requests of each kind tell what one costs. */
const COUNTED_REQUESTS = 100
/** PostgreSQL counts its work up once a second. */
const DATABASE_COUNTS_MS = 1500

interface Poll {
  method: string
  path: string
  everyMs: number
  body?: unknown
}

/** What the application asks for by itself. */
const POLLS: Poll[] = [
  { method: 'GET', path: '/projects', everyMs: 20_000 },
  { method: 'GET', path: '/team', everyMs: 20_000 },
  { method: 'GET', path: '/team/conversations', everyMs: 15_000 },
  { method: 'PUT', path: '/team/presence', everyMs: 60_000, body: { state: 'active' } },
]

/** Those of one member, who is signed in by them. */
type Headers = Record<string, string>

/** Answers whether the goal was reached. */
async function measure(database: string): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const server = await serverProcess(folder, database, { team: true })
  try {
    const db = await openDatabase(database)
    await addAccount(db, 'ines@example.com', await hashPassword('correct horse', 2), new Date())
    await db.destroy()
    const url = server.addresses.PLOVIN_PIPELINE_API_URL
    const members = await foundCompany(folder, database, url, await firstPerson(server.addresses))
    console.log(`\n${MEMBERS} members, ${PROJECTS} projects, ${MESSAGES} messages`)
    await reportCosts(server, database, members)

    const { timesByPath, errors } = await pollTogether(url, members)
    for (const [path, times] of timesByPath) report(path, times)
    const allTimes = [...timesByPath.values()].flat()
    report('all', allTimes, `${Math.round((allTimes.length / TIME_MS) * 1000)}/s, ${errors} errors`)
    return errors === 0 && quantile(allTimes, 0.99) < GOAL_MS
  } finally {
    await server.kill()
    rmSync(folder, { recursive: true, force: true })
  }
}

function ask(url: string, headers: Headers, { method, path, body }: Poll): Promise<Response> {
  return fetch(url + path, { method, headers, ...(!!body && { body: JSON.stringify(body) }) })
}

/** Every member's application asks for its news, for as long as the measurement takes. */
async function pollTogether(url: string, members: Headers[]) {
  const timesByPath = new Map<string, number[]>(POLLS.map(({ path }) => [path, []]))
  let errors = 0
  const end = performance.now() + TIME_MS
  const runPoll = async (headers: Headers, poll: Poll) => {
    // Nobody starts at the same moment.
    await pause(Math.random() * poll.everyMs)
    while (performance.now() < end) {
      const start = performance.now()
      const answer = await ask(url, headers, poll)
      await answer.arrayBuffer()
      timesByPath.get(poll.path)?.push(performance.now() - start)
      if (!answer.ok) errors++
      await pause(start + poll.everyMs - performance.now())
    }
  }
  await Promise.all(
    members.flatMap(headers => POLLS.map(poll => runPoll(headers, poll).catch(() => errors++))),
  )
  return { timesByPath, errors }
}

/**
 * Fills the workspace of the first person with projects, members and messages, and answers the headers of every member's
 * requests. The server makes the projects; all else is written straight into the database, which is far quicker.
 */
async function foundCompany(
  folder: string,
  database: string,
  url: string,
  firstHeaders: Headers,
): Promise<Headers[]> {
  await createProjects(url, firstHeaders)

  const db = await openDatabase(database)
  const workspaceId = firstHeaders['x-workspace-id'] ?? ''
  const now = new Date().toISOString()
  const people = Array.from({ length: MEMBERS }, (_, index) => ({
    id: `usr_${index}`,
    email: `member${index}@example.com`,
    display_name: `Member ${index}`,
  }))
  await addMembers(db, workspaceId, people, now)
  await addConversations(db, workspaceId, people, now)
  await sql`analyze`.execute(db)
  await db.destroy()

  const house = { keys: installationKeys(folder), now: () => new Date() }
  return Promise.all(
    people.map(async ({ id, email, display_name: displayName }) => ({
      authorization: `Bearer ${await signToken(house, { id, email, displayName }, `ses_${id}`)}`,
      'x-workspace-id': workspaceId,
      'content-type': 'application/json',
    })),
  )
}

/** Each gets its conversation, too. */
async function createProjects(url: string, headers: Headers): Promise<void> {
  for (let number = 1; number <= PROJECTS; number++) {
    const source = { mode: 'create', repositoryName: `acme/project-${number}`, repositoryUrl: '' }
    const project = { name: `Project ${number}`, premise: 'Something to sell.', template: 'standard', source }
    const created = await fetch(`${url}/projects`, {
      method: 'POST',
      headers,
      body: JSON.stringify(project),
    })
    const { data } = await created.json()
    const body = JSON.stringify({ projectId: data.id })
    await fetch(`${url}/team/conversations`, { method: 'POST', headers, body })
  }
}

interface Person {
  id: string
  email: string
  display_name: string
}

async function addMembers(db: Database, workspaceId: string, people: Person[], now: string): Promise<void> {
  const users = people.map(person => ({
    ...person,
    password: null,
    is_active: 1,
    two_factor: 0,
    created_at: now,
    last_login_at: null,
  }))
  await insert(db, 'users', users)

  const sessions = people.map(({ id }) => ({
    id: `ses_${id}`,
    user_id: id,
    refresh_hash: id,
    kind: 'app',
    two_factor_at: null,
    created_at: now,
  }))
  await insert(db, 'sessions', sessions)

  const members = people.map(({ id, email }) => ({
    id: `mbr_${id}`,
    user_id: id,
    email,
    joined_at: now,
    workspace_id: workspaceId,
    role: 'product_builder',
    invited_at: null,
    invite_expires_at: null,
  }))
  await insert(db, 'members', members)
}

/** Messages for the projects' conversations, and a conversation between each member and the next one. */
async function addConversations(
  db: Database,
  workspaceId: string,
  people: Person[],
  now: string,
): Promise<void> {
  const projectConversations = await db.selectFrom('conversations').select('id').execute()
  const messages = Array.from({ length: MESSAGES }, (_, index) => ({
    id: `msg_${index}`,
    conversation_id: projectConversations[index % PROJECTS]?.id ?? '',
    number: Math.floor(index / PROJECTS) + 1,
    author_id: `mbr_usr_${index % MEMBERS}`,
    author_name: 'Somebody',
    client_id: `${index}`,
    text: 'How far are you with it? I’d like to have a look.',
    attachments: '[]',
    created_at: now,
  }))
  await insert(db, 'messages', messages)
  for (const { id } of projectConversations) {
    const lastMessage = db
      .selectFrom('messages')
      .select(row => row.fn.max('serial').as('last'))
      .where('conversation_id', '=', id)
    await db.updateTable('conversations').set({ last_message: lastMessage }).where('id', '=', id).execute()
  }

  const directConversations = people.map((person, index) => ({
    id: `cnv_${index}`,
    memberIds: [person.id, people[(index + 1) % MEMBERS]?.id].map(id => `mbr_${id}`),
  }))
  await insert(
    db,
    'conversations',
    directConversations.map(({ id, memberIds }) => ({
      id,
      workspace_id: workspaceId,
      kind: 'direct',
      about: memberIds.toSorted().join(' '),
      project_id: null,
      last_message: null,
      updated_at: now,
    })),
  )

  // Everybody takes part in the conversations of all projects, and has read half of the messages.
  const participation = { name: 'Somebody', read_up_to: MESSAGES / 2 } as const
  await insert(db, 'conversation_members', [
    ...people.flatMap(person =>
      projectConversations.map(({ id }) => ({
        conversation_id: id,
        member_id: `mbr_${person.id}`,
        ...participation,
      })),
    ),
    ...directConversations.flatMap(({ id, memberIds }) =>
      memberIds.map(memberId => ({ conversation_id: id, member_id: memberId, ...participation })),
    ),
  ])
}

/** A thousand rows at a time: a statement may hold only so many values. */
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

/** Prints what one request takes of the processors, which is the same on a machine that has other work. */
async function reportCosts(server: ServerProcess, database: string, members: Headers[]) {
  const db = await openDatabase(database)
  const busySoFar = async () => ({ server: await server.busyMs(), database: await databaseBusyMs(db) })
  const askForAll = async (poll: Poll, some: Headers[]) => {
    for (const headers of some) {
      await (await ask(server.addresses.PLOVIN_PIPELINE_API_URL, headers, poll)).arrayBuffer()
    }
    await pause(DATABASE_COUNTS_MS)
  }

  for (const poll of POLLS) {
    // The first ones only fill the caches.
    await askForAll(poll, members.slice(0, COUNTED_REQUESTS))
    const before = await busySoFar()
    await askForAll(poll, members.slice(-COUNTED_REQUESTS))
    const after = await busySoFar()
    const costOn = (part: keyof typeof before) => ((after[part] - before[part]) / COUNTED_REQUESTS).toFixed(1)
    console.log(
      `  ${poll.path.padEnd(20)} costs ${costOn('server')} ms on the server, ${costOn('database')} ms on the database`,
    )
  }
  await db.destroy()
}

/** How long the database has worked on queries since it was started. */
async function databaseBusyMs(db: Database): Promise<number> {
  const { rows } = await sql<{ ms: number }>`
    select active_time as ms from pg_stat_database where datname = current_database()
  `.execute(db)
  return rows[0]?.ms ?? 0
}

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, Math.max(0, ms)))

const report = (what: string, times: number[], more = '') =>
  console.log(
    `  ${what.padEnd(20)} median ${quantile(times, 0.5).toFixed(0)} ms, 99% ${quantile(times, 0.99).toFixed(0)} ms  ${more}`,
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
