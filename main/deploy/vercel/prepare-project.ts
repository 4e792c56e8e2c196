// The first step: finds or makes the project on Vercel, and gives it the variables of the environment.

import { stageCalled } from '../../../common/stage-kinds'
import { lockedGit, plumbing } from '../../git'
import { hostedServer, lackingTools } from '../../integrations'
import { composeFacts } from '../compose/facts'
import { StepError } from '../steps/errors'
import { shortHash, slugOf, vercelProjectIn } from '../steps/names'
import type { StepContext, StepResult } from '../steps/records'
import type { Pace } from '../steps/retry'
import { knownDeployment } from './build'
import type { Vercel } from './client'
import { isOfAnother } from './deployments'
import { detectFramework } from './framework'
import { onVercel } from './on-vercel'
import { ensureProject, keepNameOffBuilds, listTeams, setVariables, type Team } from './projects'
import { variablesFor } from './variables'

export async function prepareProject(context: StepContext, pace: Pace = {}): Promise<StepResult> {
  const { project, environment, checkout, plan, setup, add } = context
  if (plan.vercel?.isKept) {
    const { team, project } = plan.vercel
    if ((await knownDeployment(context, pace))?.state === 'READY') {
      return { skipped: true, detail: `${team} · ${project} · a rollback keeps its variables` }
    }
    add(`The build of ${plan.version} isn’t on Vercel any more: making it again.`, 'warn')
  }
  const framework = await frameworkOf(context)
  const { env = {}, derived, compose } = setup ?? {}
  const facts = derived?.length ? await composeFacts(checkout.path, compose?.file ?? null) : null
  const services = [compose?.service ?? [], facts?.services.map(({ name }) => name) ?? []].flat()
  const { sent, left } = variablesFor({ env, derived }, services)
  const names = Object.keys(sent)
  const slug = slugOf(project)
  const chosen = setup?.vercel?.project
  const name = chosen ?? plan.vercel?.project ?? vercelProjectIn(plan.image) ?? slug
  const target = environment === 'production' ? 'production' : 'preview'
  const place =
    environment === 'production'
      ? `the test environment’s setup (${stageCalled(project.stages, 'deploy_test')})`
      : 'the environment setup'

  const prepare = async (vercel: Vercel) => {
    add('tools/list → Vercel MCP', 'cmd')
    await checkTools(vercel)
    const team = teamFor(await listTeams({ ...vercel, teamId: null }), setup?.vercel?.team, place)
    add(team ? `Team: ${team.name} (${team.slug})` : 'Team: personal account')
    const own = { ...vercel, teamId: team?.id ?? null }
    let found = await ensureProject(own, name, framework)
    // The name that every folder of that name suggests.
    if ((!chosen || name === slug) && !found.created && (await isOfAnother(own, found.id, project))) {
      add(`${found.name} is another product’s on Vercel: this one gets its own.`)
      found = await ensureProject(own, `${slug}-${shortHash(project.id)}`, framework)
    }
    const preset = found.created && framework ? ` · ${framework}` : ''
    add(`${found.created ? 'Created' : 'Found'} project ${found.name} (${found.id})${preset}.`, 'ok')
    if (target === 'production' && (await keepNameOffBuilds(own, found.id))) {
      add(
        `Turned off Vercel’s auto-assigned production domains on ${found.name}: ${plan.hostname} moves to a release only when Plovin switches it.`,
      )
    }
    for (const variable of left) {
      add(
        `Left out ${variable}: Plovin filled it for the Docker stack (it points at localhost or a compose service). Set it in the setup if the app needs it on Vercel.`,
        'warn',
      )
    }
    await setVariables(own, found.id, sent, target)
    const kind = target === 'production' ? 'Production' : 'Preview'
    if (names.length) add(`${kind} variables set (encrypted): ${names.join(', ')}.`, 'ok')
    return { team, found }
  }
  const { team, found } = await onVercel(context, prepare, pace)
  plan.vercel = {
    alias: plan.vercel?.alias ?? null,
    // A build has the variables of its time.
    deploymentId: null,
    url: null,
    inspectorUrl: null,
    teamId: team?.id ?? null,
    team: team?.name ?? 'Personal account',
    project: found.name,
    projectId: found.id,
    preparedAt: new Date().toISOString(),
  }
  await context.savePlan()
  const variables = `${names.length} ${target} variable${names.length === 1 ? '' : 's'}`
  const detail = `${plan.vercel.team} · ${found.name}${found.created ? ' (new)' : ''} · ${variables}`
  return { detail, used: true }
}

async function frameworkOf({ checkout, plan }: StepContext): Promise<string | null> {
  const file = `${plan.sha ?? 'HEAD'}:package.json`
  const shown = await lockedGit(checkout, handle => plumbing.git(handle, ['show', file]))
  return shown.code === 0 ? detectFramework(shown.stdout) : null
}

async function checkTools(vercel: Vercel): Promise<void> {
  const server = hostedServer('vercel')
  const lacking = lackingTools(server, await vercel.tools())
  if (!lacking) return
  const causes = [
    'Run Test connection in Integrations → Vercel: it lists the tools the server offers.',
    server.needs?.otherwise ?? '',
  ]
  throw new StepError(lacking, causes, { toolId: 'vercel', code: 'vercel_tools' })
}

/** Null: the personal account. */
function teamFor(teams: readonly Team[], wanted: string | null | undefined, place: string): Team | null {
  if (wanted) {
    const team = teams.find(({ id, slug }) => id === wanted || slug === wanted)
    if (team) return team
    throw new StepError(
      'The Vercel team set up for this project isn’t in your account any more.',
      [`Pick the team again in ${place}.`],
      { toolId: null },
    )
  }
  if (teams.length < 2) return teams[0] ?? null
  throw new StepError(
    `Your Vercel account has ${teams.length} teams: pick the one this project deploys to in ${place}.`,
    [],
    { toolId: null },
  )
}
