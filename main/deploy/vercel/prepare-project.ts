// The first step: finds or makes the project on Vercel, and gives it the variables of the environment.

import { stageCalled } from '../../../common/stage-kinds'
import { lockedGit, plumbing } from '../../git'
import { hostedServer, missingToolsMessage } from '../../integrations'
import { composeFacts } from '../compose/facts'
import { StepError } from '../steps/errors'
import { shortHash, slugOf, vercelProjectIn } from '../steps/names'
import type { StepContext, StepResult } from '../steps/records'
import type { Pace } from '../steps/retry'
import { plannedDeployment } from './build'
import type { Vercel } from './client'
import { isOfAnother } from './deployments'
import { detectFramework } from './framework'
import { onVercel } from './on-vercel'
import { ensureProject, keepNameOffBuilds, listTeams, setVariables, type Team } from './projects'
import { variablesFor } from './variables'

/**
 * Works out the name, target and variables first, then lets `prepare` make the calls to Vercel
 * through `onVercel`, and puts the outcome into `plan.vercel` only when these have succeeded. A
 * rollback whose build is still READY returns before all of that and sends no variables.
 */
export async function prepareProject(context: StepContext, pace: Pace = {}): Promise<StepResult> {
  const { project, environment, checkout, plan, setup, add } = context
  // A rollback takes an earlier build as it is, if Vercel still has it.
  if (plan.vercel?.isKept) {
    const { team, project } = plan.vercel
    if ((await plannedDeployment(context, pace))?.state === 'READY') {
      return { skipped: true, detail: `${team} · ${project} · a rollback keeps its variables` }
    }
    add(`The build of ${plan.version} isn’t on Vercel any more: making it again.`, 'warn')
  }

  const framework = await frameworkOf(context)
  const { env = {}, derived, compose } = setup ?? {}
  // The compose file is looked at only if some variables were derived. Otherwise the service named
  // in the setup, if there is one, is the only one that `variablesFor` gets.
  const facts = derived?.length ? await composeFacts(checkout.path, compose?.file ?? null) : null
  const services = [compose?.service ?? [], facts?.services.map(({ name }) => name) ?? []].flat()
  const { sent, leftOut } = variablesFor({ env, derived }, services)
  const variableNames = Object.keys(sent)
  const slug = slugOf(project)
  const chosenName = setup?.vercel?.project
  // The user's choice wins, then the project of an earlier run, then the one read from the image.
  // Without a choice, a retry after "shop" was taken therefore starts at the name with the hash.
  const name = chosenName ?? plan.vercel?.project ?? vercelProjectIn(plan.image) ?? slug
  const target = environment === 'production' ? 'production' : 'preview'
  /** Where the user picks the team. */
  const setupPlace =
    environment === 'production'
      ? `the test environment’s setup (${stageCalled(project.stages, 'deploy_test')})`
      : 'the environment setup'

  // Each step in here has to bear a repetition, since a broken connection runs it again from the
  // top: `ensureProject` finds what the first try has made, and variables are upserted. Such a
  // project is then reported as found, not created.
  const prepare = async (vercel: Vercel) => {
    add('tools/list → Vercel MCP', 'cmd')
    await checkTools(vercel)
    // The client arrives with the team of the earlier plan, which may not be the one to use now.
    // It is cleared for the list, and the calls below go through `ofTeam`.
    const team = teamFor(await listTeams({ ...vercel, teamId: null }), setup?.vercel?.team, setupPlace)
    add(team ? `Team: ${team.name} (${team.slug})` : 'Team: personal account')
    const ofTeam = { ...vercel, teamId: team?.id ?? null }

    let vercelProject = await ensureProject(ofTeam, name, framework)
    // A name that was made of the repository's may be another product's, whose repository is called the same.
    const isSuggestedName = !chosenName || name === slug
    // A project that was just created can't be another product's, so the check is skipped. A
    // chosen name that differs from the slug is used even if other products deploy there.
    if (isSuggestedName && !vercelProject.created && (await isOfAnother(ofTeam, vercelProject.id, project))) {
      add(`${vercelProject.name} is another product’s on Vercel: this one gets its own.`)
      // The hash comes from the product's id, so every retry arrives at the same second name
      // instead of making one more project.
      vercelProject = await ensureProject(ofTeam, `${slug}-${shortHash(project.id)}`, framework)
    }
    const preset = vercelProject.created && framework ? ` · ${framework}` : ''
    const verb = vercelProject.created ? 'Created' : 'Found'
    add(`${verb} project ${vercelProject.name} (${vercelProject.id})${preset}.`, 'ok')
    // This has to be settled before a production build exists, or Vercel could move the hostname
    // to it untested. The message appears only if the setting was changed.
    if (target === 'production' && (await keepNameOffBuilds(ofTeam, vercelProject.id))) {
      add(
        `Turned off Vercel’s auto-assigned production domains on ${vercelProject.name}: ${plan.hostname} moves to a release only when Plovin switches it.`,
      )
    }

    for (const variable of leftOut) {
      add(
        `Left out ${variable}: Plovin filled it for the Docker stack (it points at localhost or a compose service). Set it in the setup if the app needs it on Vercel.`,
        'warn',
      )
    }
    await setVariables(ofTeam, vercelProject.id, sent, target)
    const kind = target === 'production' ? 'Production' : 'Preview'
    if (variableNames.length) add(`${kind} variables set (encrypted): ${variableNames.join(', ')}.`, 'ok')
    return { team, vercelProject }
  }

  const { team, vercelProject } = await onVercel(context, prepare, pace)
  // The entry is replaced as a whole, and only the alias is carried over. `isKept` is dropped too,
  // so a rollback whose build is gone doesn't take the shortcut above when this step runs again.
  plan.vercel = {
    alias: plan.vercel?.alias ?? null,
    // An earlier build doesn't count any more: it has the variables from before.
    deploymentId: null,
    url: null,
    inspectorUrl: null,
    teamId: team?.id ?? null,
    team: team?.name ?? 'Personal account',
    project: vercelProject.name,
    projectId: vercelProject.id,
    preparedAt: new Date().toISOString(),
  }
  await context.savePlan()
  const projectText = vercelProject.created ? `${vercelProject.name} (new)` : vercelProject.name
  const count = variableNames.length
  const variables = `${count} ${target} variable${count === 1 ? '' : 's'}`
  return { detail: `${plan.vercel.team} · ${projectText} · ${variables}`, used: true }
}

async function frameworkOf({ checkout, plan }: StepContext): Promise<string | null> {
  // Read from the commit, so uncommitted changes in the checkout don't count. If git can't show
  // the file, the preset stays null.
  const file = `${plan.sha ?? 'HEAD'}:package.json`
  const packageJson = await lockedGit(checkout, handle => plumbing.git(handle, ['show', file]))
  return packageJson.code === 0 ? detectFramework(packageJson.stdout) : null
}

/** Throws when Vercel's MCP server lacks a tool that a deployment needs. */
async function checkTools(vercel: Vercel): Promise<void> {
  // Comes before the first change on Vercel, so a missing tool doesn't leave a half-prepared
  // project.
  const server = hostedServer('vercel')
  const lacking = missingToolsMessage(server, await vercel.tools())
  if (!lacking) return
  const causes = [
    'Run Test connection in Integrations → Vercel: it lists the tools the server offers.',
    server.needs?.otherwise ?? '',
  ]
  throw new StepError(lacking, causes, { toolId: 'vercel', code: 'vercel_tools' })
}

/**
 * `chosen` is the id or the slug of the team in the setup, and `setupPlace` where the user picks it. Null: the personal account.
 */
function teamFor(teams: readonly Team[], chosen: string | null | undefined, setupPlace: string): Team | null {
  // A chosen team that isn't in the list is an error: falling back to another would deploy to the
  // wrong account.
  if (chosen) {
    const team = teams.find(({ id, slug }) => id === chosen || slug === chosen)
    if (team) return team
    throw new StepError(
      'The Vercel team set up for this project isn’t in your account any more.',
      [`Pick the team again in ${setupPlace}.`],
      { toolId: null },
    )
  }
  // No team gives null, a single one is taken without asking, and from two on the user has to
  // pick.
  if (teams.length < 2) return teams[0] ?? null
  throw new StepError(
    `Your Vercel account has ${teams.length} teams: pick the one this project deploys to in ${setupPlace}.`,
    [],
    { toolId: null },
  )
}
