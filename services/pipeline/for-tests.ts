// For the tests of this area: a workspace with a project in it, and a quick way through its stages.

import { expect } from 'vitest'
import { type Answer, testHouse } from '../for-tests'

export const NEW_PROJECT = {
  name: 'Shop',
  premise: 'Sell things',
  template: 'standard',
  source: { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: 'https://example.com/acme/shop' },
}

export async function testProject(input: Record<string, unknown> = {}) {
  const home = await testHouse()
  const here = await home.workspace('Home')
  const builder = await home.member(here, 'product_builder', 'Nadia')
  const made = await builder('POST', '/projects', { ...NEW_PROJECT, ...input })
  expect(made).toMatchObject({ status: 201 })
  const path = `/projects/${made.data.id}`

  const start = (stage: number, body: object = { trigger: 'user' }) =>
    builder('POST', `${path}/stages/${stage}/runs`, body)
  /** A run of the stage that an application works on. */
  const run = async (stage: number): Promise<string> => {
    const started = await start(stage)
    expect(started).toMatchObject({ status: 201 })
    await builder('PATCH', `/runs/${started.data.id}`, { status: 'running' })
    return started.data.id
  }
  const approve = (stage: number, approval: object = {}) =>
    builder('POST', `${path}/stages/${stage}/approve`, approval)
  const review = async (stage: number) => {
    const id = await run(stage)
    await builder('PATCH', `/runs/${id}`, { status: 'needs_review' })
    return id
  }
  /** Runs and approves the stages up to this one. */
  const finish = async (last: number, first = 1) => {
    for (let stage = first; stage <= last; stage++) {
      await review(stage)
      const { data } = await builder('GET', `${path}/stages`)
      if (data[stage - 1].status !== 'done') expect(await approve(stage)).toMatchObject({ status: 200 })
    }
  }
  const project = async (): Promise<Answer['data']> => (await builder('GET', path)).data
  /** "done done running …" */
  const statuses = async () =>
    (await project()).stages.map((stage: { status: string }) => stage.status).join(' ')

  return {
    ...home,
    here,
    builder,
    id: made.data.id as string,
    path,
    start,
    run,
    review,
    approve,
    finish,
    project,
    statuses,
  }
}
