// For the tests of the services: an installation of its own, with people in it, on whichever database the run is for.

import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inject, onTestFinished } from 'vitest'
import type { Role } from '../../common/roles'
import { signToken } from '../accounts/tokens'
import { newId } from '../house'
import { pipelineApp } from '../pipeline-app'
import { openHouse, told } from './house'
import { emptyPostgres } from './postgres'
import { secondServer } from './second'

declare module 'vitest' {
  export interface ProvidedContext {
    /** Address of a PostgreSQL server, in the runs that are for it. */
    postgres: string | null
  }
}

/** What a test sees of an answer: the status, and the parsed body. */
export interface Answer {
  status: number
  headers: Headers
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever field they are about
  data: any
  meta?: { page?: { hasMore: boolean; nextCursor: string | null } } & Record<string, unknown>
  error?: { code: string; message: string; data?: Record<string, unknown> }
}

export type Ask = (
  method: string,
  path: string,
  body?: unknown,
  headers?: Record<string, string>,
) => Promise<Answer>

export async function testHouse({ embedded = true } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'services-'))
  const server = inject('postgres')
  const place = server ? await emptyPostgres(server) : { url: join(folder, 'data.db'), drop: async () => {} }
  const clock = { now: new Date('2030-01-07T09:00:00.000Z') }
  const plan = { database: place.url, embedded, letters: join(folder, 'letters.txt') }
  const { house, close } = await openHouse(folder, plan, clock)
  const first = pipelineApp(house)
  const second = server ? await secondServer(folder, plan, house.now) : null
  // On PostgreSQL, every other request goes to a second server, as in a large installation: nothing may depend on which one answers.
  let turn = 0
  const app = {
    routes: first.routes,
    request: async (path: string, init?: RequestInit) =>
      second && turn++ % 2 ? second.ask(path, init) : first.request(path, init),
  }
  const closing = [close, ...(second ? [second.close] : [])]
  /** One more server on the same data. */
  const otherServer = async () => {
    if (!server) return house
    const other = await openHouse(join(folder, 'second'), plan, clock)
    closing.push(other.close)
    return other.house
  }
  onTestFinished(async () => {
    for (const close of closing) await close()
    await place.drop()
    rmSync(folder, { recursive: true, force: true })
  })

  const workspace = async (name: string) => {
    const id = newId('wks')
    const at = house.now().toISOString()
    await house.db
      .insertInto('workspaces')
      .values({ id, name, created_at: at, updated_at: at, updated_by: null })
      .execute()
    return id
  }

  /** A member who is signed in, as the function that sends their requests. */
  const member = async (workspaceId: string, role: Role, name = role as string): Promise<Ask> => {
    const at = house.now().toISOString()
    const person = {
      id: newId('usr'),
      email: `${name}-${randomUUID()}@example.com`.toLowerCase(),
      displayName: name,
    }
    const sessionId = newId('ses')
    await house.db
      .insertInto('users')
      .values({
        id: person.id,
        email: person.email,
        display_name: name,
        password: null,
        is_active: 1,
        two_factor: 0,
        created_at: at,
        last_login_at: null,
      })
      .execute()
    await house.db
      .insertInto('sessions')
      .values({
        id: sessionId,
        user_id: person.id,
        kind: 'app',
        refresh_hash: sessionId,
        two_factor_at: null,
        created_at: at,
      })
      .execute()
    await house.db
      .insertInto('members')
      .values({
        id: newId('mbr'),
        workspace_id: workspaceId,
        user_id: person.id,
        email: person.email,
        role,
        invited_at: null,
        invite_expires_at: null,
        joined_at: at,
      })
      .execute()
    return async (method, path, body, headers = {}) => {
      const text = body === undefined ? undefined : JSON.stringify(body)
      const response = await app.request(path, {
        method,
        headers: {
          authorization: `Bearer ${await signToken(house, person, sessionId)}`,
          'x-workspace-id': workspaceId,
          'content-type': 'application/json',
          ...(text && { 'content-length': String(Buffer.byteLength(text)) }),
          ...headers,
        },
        body: text,
      })
      const answered = await response.text()
      const json = response.headers.get('content-type')?.startsWith('application/json')
      return {
        status: response.status,
        headers: response.headers,
        ...(json ? JSON.parse(answered) : { data: answered || undefined }),
      }
    }
  }

  return { house, otherServer, app, clock, letters: () => told(plan.letters), workspace, member }
}
