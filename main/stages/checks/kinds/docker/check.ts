// The check "Build & run": builds the product's image, starts it, and looks whether it answers, as a deployment does.

import { CHECKS } from '../../../../../common/checks'
import { MISSING_RULE } from '../../../../../common/finding-rules'
import { stageCalled } from '../../../../../common/stage-kinds'
import { capitalized } from '../../../../../common/texts'
import { composeServices } from '../../../../agents'
import { readInside } from '../../../../git'
import type { Found } from '../../../common/records'
import type { CheckContext, CheckDefinition } from '../../definition'
import { finding, setupFinding } from '../../findings/finding'
import { configOf, singleFinding } from '../../outcome'
import type { CheckOutcome, CheckStat } from '../../records'
import { commandLine } from '../../repository/commands'
import type { RepoFacts } from '../../repository/records'
import { goBuild } from '../go'
import { combineOutcomes, inLanguage, inPackages } from '../in-packages'
import { lacksPackages } from '../lacks-packages'
import { scriptOutcome } from '../script'
import { buildArgs, buildImage, imageTag } from './build-image'
import { type Docker, dockerIn, dockerReady, removeLeftBehind, withContainer } from './engine'
import { tryCompose } from './try-compose'
import { tryContainer } from './try-container'

export const build: CheckDefinition = {
  key: 'build',
  name: CHECKS.build.name,
  toolId: 'docker',
  tool: ({ dockerfile, node }) => (dockerfile || !node?.scripts.build ? 'Docker' : `${node.pm} run build`),
  async run(context) {
    const { dockerfile, packages, composeFile } = context.repo
    if (dockerfile) {
      // Started alone, the image may lack its database, so whatever the compose file starts is tried first.
      const wholeStack = await startTogether(context)
      if (typeof wholeStack === 'string') return dockerBuild(context)
      const image = await dockerBuild(context, { startsContainer: false })
      // "" is the repository itself, and no package in it.
      return combineOutcomes([wholeStack, image].map(outcome => ({ dir: '', outcome })))
    }

    const images = packages.filter(part => part.dockerfile)
    if (!images.length) return withoutDockerfile(context)
    // Several images may need each other, and only a compose file says how they are started.
    const startsContainer = images.length === 1 && !composeFile
    return inPackages(context, {
      hasTools: part => part.dockerfile !== null,
      look: async partContext => ({ outcome: await dockerBuild(partContext, { startsContainer }) }),
      withoutTools: async partContext => (partContext.repo.dir ? null : wholeProduct(partContext, images)),
      noneHasTools: withoutDockerfile,
      emptyLabel: 'Without an image',
      needsNoPackages: true,
    })
  },
}

/**
 * Starts all that the compose file starts. Answers a text when that isn't possible: the reason, or an empty one where no compose file builds
 * anything.
 */
async function startTogether(context: CheckContext): Promise<CheckOutcome | string> {
  const { composeFile, root } = context.repo
  const text = composeFile && (await readInside(root, composeFile).catch(() => null))
  if (!composeFile || !text || !composeServices(text).some(service => service.build)) return ''
  const { bin, error } = await dockerReady(context)
  if (error !== null) return error
  const result = await tryCompose(context, dockerIn(context, bin), bin, composeFile)
  if (typeof result === 'string') return result
  const config = configOf(context, 'Docker', { files: [composeFile] })
  return { tool: 'Docker', config, ...result, output: { stats: result.stats ?? [] } }
}

/** The stage that deploys the product, as people know it. */
const deployingStage = ({ project }: CheckContext) => stageCalled(project.stages, 'deploy_test')

/** Whether the images of several packages run together. Building each of them doesn't show that. */
async function wholeProduct(context: CheckContext, images: readonly RepoFacts[]): Promise<CheckOutcome> {
  const { composeFile } = context.repo
  const result = await startTogether(context)
  if (typeof result !== 'string') return result
  return {
    ...singleFinding(
      composeFile ? notStartedHere(context, composeFile, result) : noComposeFile(context, images),
    ),
    // So the findings of earlier runs that are gone count as fixed.
    hasLooked: true,
    tool: 'Docker',
    config: configOf(context, 'Docker', { files: composeFile ? [composeFile] : [] }),
  }
}

/** `reason` may be empty. */
function notStartedHere(context: CheckContext, composeFile: string, reason: string): Found {
  const reasonPart = reason && `Here it isn’t: ${reason.replace(/\.$/, '')}. `
  return setupFinding(
    'compose',
    `The images are built here, and started together only by ${deployingStage(context)} (${composeFile})`,
    `${reasonPart}Dismiss this to go on: that counts for later runs, too.`,
    'low',
  )
}

function noComposeFile(context: CheckContext, images: readonly RepoFacts[]): Found {
  const folders = images.map(({ dir }) => dir).join(', ')
  return finding({
    severity: 'medium',
    title: `No Dockerfile at the root, and no compose file for ${folders}`,
    rule: `${MISSING_RULE}.dockerfile`,
    fixHint: `${capitalized(deployingStage(context))} deploys one image, or what a compose file starts. Fix writes a compose.yaml that builds ${folders}, or dismiss if it deploys another way.`,
  })
}

/** Builds the image, and starts a container of it unless that is left out. */
async function dockerBuild(context: CheckContext, { startsContainer = true } = {}): Promise<CheckOutcome> {
  const { repo, progress } = context
  const state = await dockerReady(context)
  const { bin, version, error } = state
  const config = configOf(context, version ? `Docker ${version}` : 'Docker', {
    version,
    files: [repo.dockerfile!],
  })
  const common = { tool: 'Docker', config }
  if (error !== null) {
    const problem = setupFinding('docker', error, `${state.remedy}, then run Build & run again.`)
    return { ...common, ...singleFinding(problem, 'failed') }
  }
  const docker = dockerIn(context, bin)
  await removeLeftBehind(context, docker)

  const image = imageTag(context)
  const buildCommand = commandLine(bin, buildArgs(context, repo.dockerfile!))
  config.settings = [{ label: 'Image', value: image }]
  config.command = buildCommand
  progress('building')
  const startedAt = Date.now()
  const failure = await buildImage(context, docker)
  if (failure) return { ...common, ...failure }
  const stats: CheckStat[] = [
    { label: 'Image', value: image, tone: null },
    { label: 'Build time', value: `${Math.round((Date.now() - startedAt) / 1000)} s`, tone: null },
  ]
  const inspected = await inspectImage(docker, image)
  if (!inspected) return { ...common, ...singleFinding(noImage(), 'failed'), output: { stats } }
  const { size, ports } = inspected
  if (size) stats.push({ label: 'Image size', value: `${Math.round(size / 1e6)} MB`, tone: null })

  if (!startsContainer) {
    return {
      ...common,
      hasLooked: true,
      status: 'passed',
      summary: 'Image built',
      findings: [],
      output: { stats },
    }
  }
  return withContainer(context, bin, async (options, name) => {
    // With "--pull=never", Docker can't start an image of the same name out of a registry instead.
    const runArgs = ['run', '-d', ...options, ...ports, '--pull=never', image]
    config.command = `${buildCommand} && ${commandLine(bin, runArgs)}`
    const { stats: trialStats = [], ...result } = await tryContainer({ ...context, docker, name }, runArgs)
    return { ...common, ...result, output: { stats: [...stats, ...trialStats] } }
  })
}

/**
 * `ports` are options for `docker run`. They publish all ports of the image, and only to this computer: otherwise everybody in the same
 * network could use the product, with the weak passwords that it has for being tried out. Null: Docker doesn't know the image, or gives no
 * answer.
 */
async function inspectImage(
  docker: Docker,
  image: string,
): Promise<{ size: number; ports: string[] } | null> {
  const format = '{{.Size}}{{range $port, $_ := .Config.ExposedPorts}} {{$port}}{{end}}'
  const { code, stdout } = await docker(['image', 'inspect', '--format', format, image])
  const [size, ...exposed] = stdout.trim().split(' ')
  if (code !== 0) return null
  return { size: Number(size), ports: exposed.flatMap(port => ['-p', `127.0.0.1::${port}`]) }
}

const noImage = (): Found =>
  setupFinding(
    'docker',
    'Docker has built the image, and doesn’t find it',
    'Some builders keep their images to themselves: `docker buildx use default` has Docker build them itself. Then run Build & run again.',
  )

const noDockerfile = (context: CheckContext): Found =>
  finding({
    severity: 'medium',
    title: 'No Dockerfile',
    rule: `${MISSING_RULE}.dockerfile`,
    fixHint: `${capitalized(deployingStage(context))} deploys a container image. Fix writes a Dockerfile for the app, or dismiss if it deploys another way.`,
  })

/** Only builds the product, by its build script or by Go. */
async function withoutDockerfile(context: CheckContext): Promise<CheckOutcome> {
  const { node } = context.repo
  if (!node?.scripts.build) {
    const goLooks = await inLanguage(context, goBuild)
    if (goLooks.length) return withMissingDockerfile(context, combineOutcomes(goLooks))
    return {
      hasLooked: false,
      status: 'needs_review',
      findings: [noDockerfile(context)],
      summary: 'Nothing to build: no Dockerfile and no build script',
      tool: 'Docker',
      config: configOf(context, 'Docker', {
        settings: [{ label: 'Looked for', value: 'Dockerfile, a "build" script' }],
      }),
    }
  }
  if (context.repo.installProblem) return lacksPackages(context, context.repo.installProblem)
  const outcome = await scriptOutcome(context, 'build', {
    tool: `${node.pm} run build`,
    passed: 'The build script passed',
    failed: 'The build failed',
    hint: 'The log has the build’s output.',
  })
  return withMissingDockerfile(context, {
    ...outcome,
    summary: outcome.status === 'passed' ? 'Built with the build script' : outcome.summary,
  })
}

/** Adds that there is no Dockerfile, and so nothing to deploy. */
function withMissingDockerfile(context: CheckContext, outcome: CheckOutcome): CheckOutcome {
  const findings = [...outcome.findings, noDockerfile(context)]
  return outcome.status === 'passed'
    ? { ...outcome, status: 'needs_review', findings, summary: `${outcome.summary}; no Dockerfile` }
    : { ...outcome, findings }
}
