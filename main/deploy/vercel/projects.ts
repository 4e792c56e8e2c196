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
  /** It was made just now. */
  created: boolean
}

/** A text that may be missing. Whatever else is in its place counts as missing, too. */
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

/** Finds the project of that name, or makes one. */
export async function ensureProject(
  vercel: Vercel,
  name: string,
  framework: string | null,
): Promise<VercelProject> {
  const existing = await getProject(vercel, name).catch(error => {
    if (isNotFound(error)) return null
    throw error
  })
  const requestBody = { name, ...(framework && { framework }) }
  const answer = existing ?? (await vercel.call('create_project', { requestBody }))
  const { id, name: nameThere } = isObject(answer) ? answer : {}
  if (typeof id !== 'string') throw new VercelError(`Vercel didn’t create the project ${name}.`)
  return { id, name: typeof nameThere === 'string' ? nameThere : name, created: !existing }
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
  const failed = data?.failed ?? []
  const [firstFailure] = failed
  if (!firstFailure) return
  // Without these variables, or with their old values, the build would be another product than the one that was asked for.
  const names = new Intl.ListFormat('en-GB').format(failed.map(({ name }) => name))
  throw new VercelError(`Vercel didn’t take ${names}: ${firstFailure.message}`, {
    causes: ['Remove it from the project’s environment variables on Vercel, or from the setup, then retry.'],
  })
}

const EnvFailure = z
  .object({ message: optional, code: optional, envVarKey: optional, key: optional })
  .transform(({ message, code, envVarKey, key }) => ({
    name: envVarKey ?? key ?? 'a variable',
    message: message ?? code ?? 'no reason was given.',
  }))

/** Variables that Vercel hasn't taken stand in an answer that looks like a success. */
const EnvAnswer = z.object({
  failed: z.array(z.object({ error: EnvFailure })).transform(failures => failures.map(({ error }) => error)),
})

/**
 * Sees to it that Vercel doesn't lead the production name to a new build by itself, before that was tested. Answers whether this
 * setting of the project had to be changed.
 */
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

/**
 * The secret that lets the smoke test past the protection of a project's deployments. The protection itself stays on. Null:
 * Vercel gives no such secret.
 */
export async function ensureBypass(vercel: Vercel, projectId: string): Promise<string | null> {
  const existing = bypassIn(await getProject(vercel, projectId))
  const secret = existing ?? (await createBypass(vercel, projectId))
  // It is hidden in logs: a browser that fails quotes the address, which has the secret in it.
  if (secret) remember('VERCEL_AUTOMATION_BYPASS_SECRET', secret)
  return secret
}

async function createBypass(vercel: Vercel, projectId: string): Promise<string | null> {
  const answer = await vercel.call('update_project_protection_bypass', {
    idOrName: projectId,
    requestBody: { generate: { note: 'Plovin smoke test' } },
  })
  return bypassIn(answer)
}

/** A project has its secrets as the keys of a record, each with what it is for. */
function bypassIn(project: unknown): string | null {
  const bypasses = isObject(project) && isObject(project.protectionBypass) ? project.protectionBypass : {}
  const [secret = null] =
    Object.entries(bypasses).find(([, use]) => isObject(use) && use.scope === 'automation-bypass') ?? []
  return secret
}
