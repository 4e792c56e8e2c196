// Why a container that runs doesn't answer, as far as its sockets tell.

import { stageCalled } from '../../../common/stage-kinds'
import { shellQuoted } from '../../core/process'
import { listeningPorts } from '../compose/listening-ports'
import { StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { setupName } from '../steps/text'
import { onHost } from './on-host'

/** Shows the container's log, and finds out on which ports it listens. Answers the error for the user. */
export async function whySilent(context: StepContext, hostPort: number): Promise<StepError> {
  const { plan, setup, add } = context
  const { container, containerPort } = plan
  const name = shellQuoted(container)
  // The host reads the sockets: small images have no program that could do it inside.
  const script = `docker logs --tail 30 ${name} 2>&1
echo '#'
net=/proc/$(docker inspect --format '{{.State.Pid}}' ${name})/net
cat $net/tcp $net/tcp6 2>/dev/null || docker exec ${name} cat /proc/net/tcp /proc/net/tcp6 2>/dev/null`
  const { stdout } = await onHost(context, script, { echo: false, isPrivate: true })

  // The log may have such a line itself. The tables of sockets contain no "#", so the last one is
  // the script's own.
  const separator = stdout.lastIndexOf('#\n')
  for (const line of stdout.slice(0, separator).split('\n')) {
    if (line.trim()) add(line, 'dim')
  }

  const sockets = stdout.slice(separator + 2)
  const listening = listeningPorts(sockets)
  // Without any output the tables couldn't be read, which is not the same as an app that listens
  // on nothing: then no line about it is added.
  if (sockets.trim()) {
    const addresses = listening.map(({ port, loopback }) => `${loopback ? '127.0.0.1' : '*'}:${port}`)
    add(`Listening inside ${container}: ${addresses.join(', ') || 'nothing'}.`)
  }

  const error = (message: string, ...causes: string[]) =>
    new StepError(message, causes, { toolId: null, code: 'silent' })
  const expected = listening.find(({ port }) => port === containerPort)
  if (expected?.loopback) {
    return error(
      `The app listens on 127.0.0.1:${containerPort} inside the new container: Docker can’t reach it there.`,
      `Make the app listen on 0.0.0.0: HOST or HOSTNAME=0.0.0.0 in the ${setupName(context)}’s variables (or the test environment’s, ${stageCalled(context.project.stages, 'deploy_test')}).`,
    )
  }

  const silent = `Nothing answers on port ${containerPort} inside the new container`
  // Ports on loopback are left out, since mapping the host's port to one of them wouldn't help.
  const otherPorts = listening.filter(({ loopback }) => !loopback).map(({ port }) => port)
  // All of them are named, but the advice takes the first. With 3000 expected and 8080 and 9090
  // open, the message says "8080, 9090" and the row becomes 8080 → the host port.
  const [otherPort] = otherPorts
  if (!expected && otherPort) {
    const portVariable = setup?.env.PORT
    return error(
      `${silent}: the app listens on ${otherPorts.join(', ')}.`,
      `Set the app’s row (the first) in the ${setupName(context)}’s Ports to ${otherPort} → ${setup?.ports?.[0]?.host ?? hostPort}.`,
      portVariable
        ? `It was started with PORT=${portVariable}, and it doesn’t listen there: the port comes from elsewhere (its start command or config).`
        : 'It doesn’t read a PORT variable: its port comes from its start command or config.',
    )
  }
  // What remains: the expected port is open to Docker but gives no answer, or no port that Docker
  // could reach was found.
  return error(
    `${silent}.`,
    expected
      ? `It listens on ${containerPort} but doesn’t answer HTTP on host port ${hostPort} yet.`
      : `The app listens on another port than ${containerPort}.`,
    'It takes longer than 2 minutes to start: its last log lines tell why.',
  )
}
