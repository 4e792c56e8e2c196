/** The hint under the ports of a container on the test host. Its examples are the project's own ports. */
import type { DeployFacts } from '../../../../main/stages/test-deploy/records'
import { type DockerForm, servicePort } from './docker-form'

export function portsHint({ isCompose, service }: DockerForm, facts: DeployFacts): string {
  const [first, second] = facts.autoHostPorts
  const twoPorts = first ? `two (${first} and ${second})` : 'two'
  return [
    `The first row is the app’s: the port ${listener()}, and the host port the proxy forwards to.`,
    `With the host blank, Plovin picks ${twoPorts} and the versions take turns on them, with no downtime.`,
    'A fixed host port is published one to one: each new version stops the live one and starts on the same ports (a few seconds with nothing answering; the live one starts again if the new one fails), and the firewall in front of the test host must open it.',
    'Other rows are only published, and need the first row’s host port.',
  ].join(' ')

  /** Who listens on the port, as “it listens on inside the container (the Dockerfile EXPOSEs 3000)”. */
  function listener(): string {
    if (!isCompose) {
      const exposed = facts.exposedPort ? ` (the Dockerfile EXPOSEs ${facts.exposedPort})` : ''
      return `it listens on inside the container${exposed}`
    }
    const name = service.trim()
    const port = servicePort(facts, name)
    const origin = port ? ` (the compose file has ${port})` : ''
    return `${name || 'the public service'} listens on inside its container${origin}`
  }
}
