import { expect, test } from 'vitest'
import { testHouse } from './for-tests'

/** Reviewers talk, comment and have things read or summed up for them; they change nothing else. */
const FOR_REVIEWERS = [
  /^\w+ \/team\//,
  /^\w+ \/(artifacts\/:id\/)?comments\b/,
  /^POST \/agentic-team\/(assignments\/:id\/nudge|teammates\/:id\/thread\/)/,
  /^POST \/(templates\/import|projects\/:id\/pipeline-file\/check|projects\/:id\/metrics\/reports)$/,
  /^POST \/projects\/:id\/stages\/:number\/activity$/,
]
/** The address of an upload is its own authorisation. */
const FOR_STRANGERS = ['GET /health', 'PUT /uploads/:token']
/** Somebody who belongs to no workspace must find that out, and may create the first one. */
const FOR_REMOVED = [...FOR_STRANGERS, 'GET /workspaces', 'POST /workspace']

test('every route of the pipeline service asks who is there, and what they may do', async () => {
  const { app, house, workspace, member } = await testHouse()
  const home = await workspace('Home')
  const reviewer = await member(home, 'reviewer')
  const removed = await member(home, 'admin')
  await house.db
    .updateTable('members')
    .set({ joined_at: null, removed_at: house.now().toISOString() })
    .where('role', '=', 'admin')
    .execute()

  const routes = app.routes.filter(({ method }) => method !== 'ALL')
  const open = { strangers: new Set<string>(), removed: new Set<string>(), reviewers: new Set<string>() }
  for (const { method, path } of routes) {
    const route = `${method} ${path}`
    const asked = path.replace(/:number/g, '1').replace(/:\w+/g, 'none')
    const body = method === 'GET' ? undefined : {}
    if ((await app.request(asked, { method, ...(body && { body: '{}' }) })).status !== 401) {
      open.strangers.add(route)
    }
    if ((await removed(method, asked, body)).error?.code !== 'workspace_access_denied') {
      open.removed.add(route)
    }
    if (body && (await reviewer(method, asked, body)).error?.code !== 'forbidden') open.reviewers.add(route)
  }
  expect(routes.length).toBeGreaterThan(100)
  expect([...open.strangers]).toEqual(FOR_STRANGERS)
  expect([...open.removed]).toEqual(FOR_REMOVED)
  const unexpected = [...open.reviewers].filter(
    route => !FOR_REMOVED.includes(route) && !FOR_REVIEWERS.some(allowed => allowed.test(route)),
  )
  expect(unexpected).toEqual([])
})
