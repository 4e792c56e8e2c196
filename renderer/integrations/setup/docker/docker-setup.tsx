/** The panel for Docker: the engine on this computer, and the remote host that products are deployed to. */
import type { ConnectorApp, DockerEngine } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import type { McpPanelProps } from '../panel'
import { BreakableText, ConnectButton, connectStep, Note, Step, Steps, type StepWords } from '../pieces'
import { GetDocker } from './get-docker'
import { RemoteHost } from './remote-host'

/**
 * Puts the two steps first, then the one button that fits: GetDocker until the engine runs, then
 * ConnectButton until Docker is connected. The remote host has no part in these steps, so it is
 * shown in each state.
 */
export function DockerSetup(props: McpPanelProps) {
  const { name, connected, tool, status } = props
  const { app, docker } = status
  // Both are needed: the engine decides on the steps, and the app on whether to start or to
  // download.
  if (!docker || !app) return null

  const ready = docker.engine.running
  const proof = 'Plovin checks it by running Docker’s hello-world container.'
  return (
    <>
      <Steps>
        <Step n={1} {...engineStep(docker.engine, app)} />
        <Step n={2} {...connectStep({ ...props, ready, proof })} />
      </Steps>
      {!ready && <GetDocker app={app} tool={tool} />}
      {ready && !connected && <ConnectButton name={name} tool={tool} testing="Running a test container…" />}
      <RemoteHost docker={docker} tool={tool} />
    </>
  )
}

/**
 * Leaves out what is null or empty, so no separator stands alone: "Engine 27.1.0", null and
 * "context default" become "Engine 27.1.0 · context default".
 */
const inOneLine = (facts: (string | null)[]) => facts.filter(Boolean).join(' · ')

/**
 * The order of the cases matters. A running engine is done even if the app isn't installed,
 * because another engine may be the one that runs.
 */
function engineStep(engine: DockerEngine, app: ConnectorApp): StepWords {
  const { cli, running, product, version, platform, context, buildx, compose, error } = engine
  if (running) {
    return {
      state: 'done',
      title: product ?? 'Docker Engine',
      detail: (
        <>
          <p>{inOneLine([version && `Engine ${version}`, platform, context && `context ${context}`])}</p>
          <p>{inOneLine([buildx && `Buildx ${buildx}`, compose && `Compose ${compose}`])}</p>
        </>
      ),
    }
  }
  // Comes before the error is looked at: without the app, the step is to install it, whatever the
  // engine reports.
  if (!app.installed) {
    return {
      state: 'todo',
      title: 'Install Docker',
      detail: `Plovin builds and runs the project’s containers with the Docker engine on ${OS.thisDevice}: ${OS.dockerEngines}.`,
    }
  }
  // Installed but not running. Without an error this is an ordinary step to do; with one it is a
  // warning that shows the text.
  return {
    state: error ? 'warn' : 'todo',
    title: 'Start Docker',
    detail: (
      <>
        {cli ? (
          <BreakableText text={cli.path} />
        ) : (
          'Docker Desktop adds the docker CLI the first time it starts.'
        )}
        {error && <Note tone="warning">{error}</Note>}
      </>
    ),
  }
}
