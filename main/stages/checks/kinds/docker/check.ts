// Builds the product's image, and sees whether its container answers: the way in which it will be deployed.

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
import { combineOutcomes, inLanguage, inPackages } from '../in-packages'
import { lacksPackages } from '../lacks-packages'
import { goBuild } from '../languages'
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
      // Alone, it would miss its database.
      const whole = await startTogether(context)
      if (typeof whole === 'string') return dockerBuild(context)
      const image = await dockerBuild(context, false)
      return combineOutcomes([whole, image].map(outcome => ({ dir: '', outcome })))
    }
    const images = packages.filter(part => part.dockerfile)
    if (!images.length) return withoutDockerfile(context)
    // The images may need each other: only the compose file knows how they are started.
    const starts = images.length === 1 && !composeFile
    return inPackages(context, {
      hasTools: part => part.dockerfile !== null,
      look: async own => ({ outcome: await dockerBuild(own, starts) }),
      withoutTools: async own => (own.repo.dir ? null : together(own, images)),
      noneHasTools: withoutDockerfile,
      emptyLabel: 'Without an image',
      needsNoPackages: true,
    })
  },
}

/** As its deployment would, where a compose file builds something. A text: why it can't be told here. */
async function startTogether(context: CheckContext): Promise<CheckOutcome | string> {
  const { composeFile: file, root } = context.repo
  const text = file && (await readInside(root, file).catch(() => null))
  if (!file || !text || !composeServices(text).some(service => service.build)) return ''
  const { bin, error } = await dockerReady(context)
  if (error !== null) return error
  const tried = await tryCompose(context, dockerIn(context, bin), bin, file)
  if (typeof tried === 'string') return tried
  const config = configOf(context, 'Docker', { files: [file] })
  return { tool: 'Docker', config, ...tried, output: { stats: tried.stats ?? [] } }
}

/** What the images of several folders can't say of the whole. */
const deploying = ({ project }: CheckContext) => stageCalled(project.stages, 'deploy_test')

async function together(context: CheckContext, images: readonly RepoFacts[]): Promise<CheckOutcome> {
  const { composeFile } = context.repo
  const tried = await startTogether(context)
  if (typeof tried !== 'string') return tried
  const folders = images.map(({ dir }) => dir).join(', ')
  const found = composeFile
    ? setupFinding(
        'compose',
        `The images are built here, and started together only by ${deploying(context)} (${composeFile})`,
        `${tried && `Here it isn’t: ${tried.replace(/\.$/, '')}. `}Dismiss this to go on: that counts for later runs, too.`,
        'low',
      )
    : finding({
        severity: 'medium',
        title: `No Dockerfile at the root, and no compose file for ${folders}`,
        rule: `${MISSING_RULE}.dockerfile`,
        fixHint: `${capitalized(deploying(context))} deploys one image, or what a compose file starts. Fix writes a compose.yaml that builds ${folders}, or dismiss if it deploys another way.`,
      })
  return {
    ...singleFinding(found),
    hasLooked: true,
    tool: 'Docker',
    config: configOf(context, 'Docker', { files: composeFile ? [composeFile] : [] }),
  }
}

/** Without `starts`, it is only built. */
async function dockerBuild(context: CheckContext, starts = true): Promise<CheckOutcome> {
  const { repo, progress } = context
  const state = await dockerReady(context)
  const { bin, version, error } = state
  const config = configOf(context, version ? `Docker ${version}` : 'Docker', {
    version,
    files: [repo.dockerfile!],
  })
  const common = { tool: 'Docker', config }
  if (error !== null) {
    const found = setupFinding('docker', error, `${state.remedy}, then run Build & run again.`)
    return { ...common, ...singleFinding(found, 'failed') }
  }
  const docker = dockerIn(context, bin)
  await removeLeftBehind(context, docker)

  const image = imageTag(context)
  const buildCommand = commandLine(bin, buildArgs(context))
  config.settings = [{ label: 'Image', value: image }]
  config.command = buildCommand
  progress('building')
  const started = Date.now()
  const failure = await buildImage(context, docker)
  if (failure) return { ...common, ...failure }
  const stats: CheckStat[] = [
    { label: 'Image', value: image, tone: null },
    { label: 'Build time', value: `${Math.round((Date.now() - started) / 1000)} s`, tone: null },
  ]
  const { size, ports } = await inspectImage(docker, image)
  if (size) stats.push({ label: 'Image size', value: `${Math.round(size / 1e6)} MB`, tone: null })

  if (!starts) {
    const built = { ...common, output: { stats }, findings: [] }
    return { ...built, hasLooked: true, status: 'passed', summary: 'Image built' }
  }
  return withContainer(context, bin, async (options, name) => {
    // An image of that name in a registry must not be started in its place.
    const runArgs = ['run', '-d', ...options, ...ports, '--pull=never', image]
    config.command = `${buildCommand} && ${commandLine(bin, runArgs)}`
    const { stats: more = [], ...tried } = await tryContainer({ ...context, docker, name }, runArgs)
    return {
      ...common,
      ...tried,
      output: { stats: [...stats, ...more] },
    }
  })
}

/**
 * `ports` publishes all that the image exposes, to this computer alone: whoever is in the same network could use the product
 * otherwise, with the passwords that it has for trying it out.
 */
async function inspectImage(docker: Docker, image: string): Promise<{ size: number; ports: string[] }> {
  const format = '{{.Size}}{{range $port, $_ := .Config.ExposedPorts}} {{$port}}{{end}}'
  const { code, stdout } = await docker(['image', 'inspect', '--format', format, image])
  const [size, ...exposed] = stdout.trim().split(' ')
  if (code !== 0) return { size: 0, ports: ['-P'] }
  return { size: Number(size), ports: exposed.flatMap(port => ['-p', `127.0.0.1::${port}`]) }
}

const noDockerfile = (context: CheckContext): Found =>
  finding({
    severity: 'medium',
    title: 'No Dockerfile',
    rule: `${MISSING_RULE}.dockerfile`,
    fixHint: `${capitalized(deploying(context))} deploys a container image. Fix writes a Dockerfile for the app, or dismiss if it deploys another way.`,
  })

async function withoutDockerfile(context: CheckContext): Promise<CheckOutcome> {
  const { node } = context.repo
  if (!node?.scripts.build) {
    const own = await inLanguage(context, goBuild)
    if (own.length) return lackingImage(context, combineOutcomes(own))
    return {
      hasLooked: true,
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
  return lackingImage(context, {
    ...outcome,
    summary: outcome.status === 'passed' ? 'Built with the build script' : outcome.summary,
  })
}

/** The product is built, and there is nothing to deploy. */
const lackingImage = (context: CheckContext, built: CheckOutcome): CheckOutcome =>
  built.status === 'passed'
    ? {
        ...built,
        status: 'needs_review',
        findings: [noDockerfile(context)],
        summary: `${built.summary}; no Dockerfile`,
      }
    : { ...built, findings: [...built.findings, noDockerfile(context)] }
