// For the tests of this area: a project whose pipeline is about delivery alone, so that no product has to be built
// first, and people who may do less than its builder.

import type { Ask } from '../for-tests'
import { testProject } from '../pipeline/for-tests'

const DELIVERY = `
apiVersion: plovin/v1
kind: Pipeline
metadata: { name: Delivery }
spec:
  kind: linear
  stages:
    - { id: test, kind: testing, name: Testing, tools: [playwright], gate: approval }
    - { id: deploy, kind: deploy_test, name: Deploy to test, tools: [vercel], gate: approval }
    - { id: validate, kind: validation, name: Validation, tools: [playwright], gate: approval }
    - { id: release, kind: deploy_production, name: Release, tools: [vercel], gate: approval }
`

export async function testDelivery() {
  const project = await testProject({ pipelineFile: { content: DELIVERY } })
  return {
    ...project,
    reviewer: await project.member(project.here, 'reviewer', 'Omar'),
    stranger: await project.member(await project.workspace('Elsewhere'), 'admin'),
  }
}

/** Asks for everything in the list, and answers the codes of the refusals. */
export const refusals = async (ask: Ask, requests: [method: string, path: string, body?: unknown][]) => {
  const codes = []
  for (const request of requests) codes.push((await ask(...request)).error?.code)
  return codes
}
