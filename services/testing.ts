// For the tests of the services: an installation of its own, with people in it, on whichever database the run is for.

import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inject, onTestFinished } from 'vitest'
import { gatewaySecret, installationKeys } from './accounts/keys'
import type { Letter } from './accounts/letters'
import type { Role } from './accounts/tables'
import { signToken } from './accounts/tokens'
import { type House, newId } from './house'
import { pipelineApp } from './pipeline-app'
import { openDatabase } from './storage/database'
import { emptyPostgres } from './testing-postgres'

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

export async function testHouse() {
  const folder = mkdtempSync(join(tmpdir(), 'services-'))
  const server = inject('postgres')
  const place = server ? await emptyPostgres(server) : { url: join(folder, 'data.db'), drop: async () => {} }
  const clock = { now: new Date('2030-01-07T09:00:00.000Z') }
  const letters: Letter[] = []
  const background: Promise<unknown>[] = []
  const house: House = {
    db: await openDatabase(place.url),
    folder,
    keys: installationKeys(folder),
    gatewaySecret: gatewaySecret(folder),
    now: () => new Date(clock.now),
    embedded: true,
    address: 'http://127.0.0.1',
    letters: { byMail: true, send: async letter => void letters.push(letter) },
    inBackground: work => void background.push(work),
    passwordCost: 2,
    models: null,
  }
  // A team's database may have several servers in front of it, and requests go to whichever is free.
  const second = server
    ? { ...house, db: await openDatabase(place.url), folder: join(folder, 'second') }
    : null
  const one = pipelineApp(house)
  const other = second ? pipelineApp(second) : one
  let turn = 0
  const app: Pick<typeof one, 'request' | 'routes'> = {
    routes: one.routes,
    request: (...request) => (turn++ % 2 ? other : one).request(...request),
  }
  onTestFinished(async () => {
    await Promise.all(background)
    await house.db.destroy()
    await second?.db.destroy()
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
      const response = await app.request(path, {
        method,
        headers: {
          authorization: `Bearer ${signToken(house, person, sessionId)}`,
          'x-workspace-id': workspaceId,
          'content-type': 'application/json',
          ...headers,
        },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      })
      const text = await response.text()
      const json = response.headers.get('content-type')?.startsWith('application/json')
      return {
        status: response.status,
        headers: response.headers,
        ...(json ? JSON.parse(text) : { data: text || undefined }),
      }
    }
  }

  return { house, otherServer: second ?? house, app, clock, letters, workspace, member }
}
