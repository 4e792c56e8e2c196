// Vercel's teams and projects.

import { z } from 'zod'
import { isObject } from '../../../common/texts'
import { remember } from '../../core/process'
import { isNotFound, type Vercel, VercelError } from './client'

export type Target = 'preview' | 'production'

export interface Team {
  id: string
  slug: string
  name: string
}

interface VercelProject {
  id: string
  name: string
  created: boolean
}

const optional = z.string().min(1).optional().catch(undefined)
const TeamAnswer = z
  .object({ id: z.string(), slug: optional, name: optional })
  .transform(({ id, slug = id, name = slug }): Team => ({ id, slug, name }))

export async function listTeams(vercel: Vercel): Promise<Team[]> {
  const answer = await vercel.call('list_teams', { limit: 50 })
  const teams = isObject(answer) && Array.isArray(answer.teams) ? answer.teams : []
  return teams.flatMap(team => TeamAnswer.safeParse(team).data ?? [])
}

const getProject = async (vercel: Vercel, idOrName: string): Promise<Record<string, unknown>> => {
  const answer = await vercel.call('get_project', { idOrName })
  return isObject(answer) ? answer : {}
}

export async function ensureProject(
  vercel: Vercel,
  name: string,
  framework: string | null,
): Promise<VercelProject> {
  const found = await getProject(vercel, name).catch(error => {
    if (isNotFound(error)) return null
    throw error
  })
  const requestBody = { name, ...(framework && { framework }) }
  const answer = found ?? (await vercel.call('create_project', { requestBody }))
  const { id, name: given } = isObject(answer) ? answer : {}
  if (typeof id !== 'string') throw new VercelError(`Vercel didn’t create the project ${name}.`)
  return { id, name: typeof given === 'string' ? given : name, created: !found }
}

export async function setVariables(
  vercel: Vercel,
  projectId: string,
  variables: Readonly<Record<string, string>>,
  target: Target,
): Promise<void> {
  const requestBody = Object.entries(variables).map(([key, value]) => ({
    key,
    value,
    type: 'encrypted',
    target: [target],
  }))
  if (!requestBody.length) return
  const args = { idOrName: projectId, upsert: 'true', requestBody }
  const { data } = EnvAnswer.safeParse(await vercel.call('create_project_env', args))
  const [first, ...others] = data?.failed ?? []
  if (!first) return
  // A build without them, or with the values of before, is another product than the one that was asked for.
  const names = new Intl.ListFormat('en-GB').format([first, ...others].map(({ name }) => name))
  throw new VercelError(`Vercel didn’t take ${names}: ${first.message}`, {
    causes: ['Remove it from the project’s environment variables on Vercel, or from the setup, then retry.'],
  })
}

/** Vercel answers well also when it has taken none of the variables. */
const EnvAnswer = z.object({
  failed: z
    .array(
      z.object({
        error: z
          .object({ message: optional, code: optional, envVarKey: optional, key: optional })
          .transform(({ message, code, envVarKey, key }) => ({
            name: envVarKey ?? key ?? 'a variable',
            message: message ?? code ?? 'no reason was given.',
          })),
      }),
    )
    .transform(failed => failed.map(({ error }) => error)),
})

/** A production build doesn't get the production name before it was looked at. Answers whether that had to be changed. */
export async function keepNameOffBuilds(vercel: Vercel, projectId: string): Promise<boolean> {
  const project = await getProject(vercel, projectId)
  if (project.autoAssignCustomDomains === false) return false
  if (!(await vercel.tools()).includes('update_project')) {
    throw new VercelError(
      'Vercel’s MCP server doesn’t offer update_project: Plovin can’t keep the production name off a build until it answers.',
      {
        causes: [
          'Run Test connection in Integrations → Vercel: it lists the tools the server offers.',
          'Or turn off “Auto-assign Custom Production Domains” in the project’s settings on Vercel (Environments → Production).',
        ],
      },
    )
  }
  const requestBody = { autoAssignCustomDomains: false }
  await vercel.call('update_project', { idOrName: projectId, requestBody })
  return true
}

/** What lets the smoke test past the protection of a project's deployments, which stays on. Null: there is no such way. */
export async function ensureBypass(vercel: Vercel, projectId: string): Promise<string | null> {
  const secret =
    bypassIn(await getProject(vercel, projectId)) ??
    bypassIn(
      await vercel.call('update_project_protection_bypass', {
        idOrName: projectId,
        requestBody: { generate: { note: 'Plovin smoke test' } },
      }),
    )
  // A browser that fails quotes the address, and this is in it.
  if (secret) remember('VERCEL_AUTOMATION_BYPASS_SECRET', secret)
  return secret
}

function bypassIn(answer: unknown): string | null {
  const all = isObject(answer) && isObject(answer.protectionBypass) ? answer.protectionBypass : {}
  const found = Object.entries(all).find(([, use]) => isObject(use) && use.scope === 'automation-bypass')
  return found?.[0] ?? null
}
