// A project in the middle of its pipeline: whoever opens it here has approved the first stages on another computer.

import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import type { StageKind, TemplateLoop } from '../../main/session/records'
import { startGitHub } from '../doubles/github'
import { type ProgramDoubles, programDoubles } from '../doubles/programs'
import {
  addAccountFor,
  anotherComputer,
  openWorld,
  signIn,
  startApplication,
  type World,
} from './application'
import { signInElsewhere } from './sign-in-elsewhere'
import { connectTools, installVask } from './tools'

export interface BegunProject {
  /** The stages that are approved, and the document that each has produced. */
  approved: Partial<Record<StageKind, [fileName: string, content: string]>>
  /** The stages that are still to come. */
  next: readonly [StageKind, ...StageKind[]]
  /** How its pipeline begins anew after a release; stages go by their kinds. Without it, it runs once. */
  loop?: TemplateLoop
  /** What is on the repository's base branch. */
  files: Record<string, string>
  /** Variables of the application besides those that it needs anyway. */
  env?: Record<string, string>
  /** Tools that are connected besides Claude Code and GitHub, by their ids, with what their forms would collect. */
  tools?: Record<string, object>
  /** The tools of stages that need others than Claude Code. */
  stageTools?: Partial<Record<StageKind, string[]>>
  /** Where the AI models of the services' operator answer. */
  models?: string
  /** The services are a team's server. */
  team?: boolean
}

/** Afterwards Ines is signed in, her tools are connected, and the first stage that is still to come is open. */
export async function openBegunProject({
  approved,
  next,
  loop,
  files,
  env,
  tools = {},
  stageTools = {},
  models,
  team,
}: BegunProject) {
  const world = await openWorld({ models, team })
  if (team) await addAccountFor('ines@halden.example', world)

  const github = await startGitHub({
    folder: join(world.folder, 'github'),
    log: join(world.folder, 'github.log'),
  })
  onTestFinished(() => github.close())

  const repository = await github.addRepository('acme/guest-book', files)
  repository.looksUntilDone = 0

  const startAt = (computer: World, programs: ProgramDoubles) =>
    startApplication({
      world: computer,
      env: { ...github.env, ...programs.env, ...env },
    })

  const programs = programsIn(world)
  const start = () => startAt(world, programs)

  const application = await start()
  const { page } = application
  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('heading', { name: 'No projects yet' }).waitFor()
  await connectTools(page, tools)

  const templateId = await publishTemplate(
    page,
    [...(Object.keys(approved) as StageKind[]), ...next],
    stageTools,
    loop ?? null,
  )
  const project = await approveElsewhere(world, templateId, Object.values(approved))

  // The list of projects is asked for when it is opened.
  await page.getByRole('link', { name: 'Templates' }).click()
  await page.getByRole('link', { name: 'Projects' }).click()
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  const openStage = `Open stage ${String(Object.keys(approved).length + 1).padStart(2, '0')}`
  // A pipeline that runs once has this title in its list of stages; a loop has a button beside it.
  await page
    .getByTitle(openStage)
    .or(page.getByRole('button', { name: openStage }))
    .click()

  return {
    world,
    repository,
    programs,
    start,
    application,
    project,
    /** Invites another person, and starts the application on their own computer, with the same tools. */
    async colleague(email: string) {
      await addAccountFor(email, world)
      const invited = await page.evaluate(
        email => window.plovin!.workspace.invite(email, 'product_builder'),
        email,
      )
      if (!invited.ok) throw new Error(invited.error.message)

      const computer = anotherComputer(world)
      const programs = programsIn(computer)
      const application = await startAt(computer, programs)
      await signIn(application.page, email)
      await application.page.getByRole('heading', { name: 'Projects', exact: true }).waitFor()
      await connectTools(application.page, tools)
      return { programs, application }
    },
  }
}

function programsIn({ folder }: World): ProgramDoubles {
  const programs = programDoubles(join(folder, 'programs'), ['npm', 'claude'])
  installVask(programs)
  return programs
}

/** Answers the template's id. */
const publishTemplate = (
  page: Page,
  kinds: StageKind[],
  tools: NonNullable<BegunProject['stageTools']>,
  loop: TemplateLoop | null,
): Promise<string> =>
  page.evaluate(
    async ([kinds, tools, loop]) => {
      const { templates } = window.plovin!
      const created = await templates.create({
        name: 'Straight to code',
        description: '',
        isDefault: false,
        kind: loop ? 'loop' : 'linear',
        loop,
        stages: kinds.map(kind => ({
          id: kind,
          kind,
          name: kind[0]!.toUpperCase() + kind.slice(1).replaceAll('_', ' '),
          artifactName: '',
          tools: tools[kind] ?? ['claude_code'],
          gate: 'approval',
          maxAttempts: 3,
          mode: null,
        })),
      })
      if (!created.ok) throw new Error(created.error.message)
      await templates.publish(created.data.id)
      return created.data.id
    },
    [kinds, tools, loop] as const,
  )

/** Each document's stage has one run, whose result is approved. Answers also the function that asks the services there. */
async function approveElsewhere(
  { services }: World,
  templateId: string,
  documents: readonly (readonly [string, string])[],
) {
  const ask = await signInElsewhere(services)
  const repository = {
    repositoryName: 'acme/guest-book',
    repositoryUrl: 'https://github.com/acme/guest-book',
  }
  const project = await ask('POST', '/projects', {
    name: 'Guest Book',
    premise: 'Guests leave a greeting.',
    templateId,
    source: { mode: 'existing', ...repository },
  })

  for (const [index, [fileName, content]] of documents.entries()) {
    const stageNumber = index + 1
    const stage = `/projects/${project.id}/stages/${stageNumber}`
    const run = await ask('POST', `${stage}/runs`, { trigger: 'user' })
    const artifact = await ask('POST', `/projects/${project.id}/artifacts`, {
      stageNumber,
      fileName,
      contentType: 'text/markdown',
      content,
      producedByRunId: run.id,
    })
    await ask('PATCH', `/runs/${run.id}`, { status: 'needs_review' })
    await ask('POST', `${stage}/approve`, { artifactVersions: [{ artifactId: artifact.id, version: 1 }] })
  }
  return { id: String(project.id), ask }
}
