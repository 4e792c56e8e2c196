// Why a container that runs doesn't answer, as far as its sockets tell.

import { stageCalled } from '../../../common/stage-kinds'
import { shellQuoted } from '../../core/process'
import { listeningPorts } from '../compose/listening-ports'
import { StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { setupName } from '../steps/text'
import { onHost } from './on-host'

/** Why a container that runs doesn't answer. Its log has been looked at in vain. */
export async function silence(context: StepContext, hostPort: number): Promise<StepError> {
  const { plan, setup, add } = context
  const { container, containerPort } = plan
  const name = shellQuoted(container)
  // Small images have no program that could read it inside.
  const script = `docker logs --tail 30 ${name} 2>&1
echo '#'
net=/proc/$(docker inspect --format '{{.State.Pid}}' ${name})/net
cat $net/tcp $net/tcp6 2>/dev/null || docker exec ${name} cat /proc/net/tcp /proc/net/tcp6 2>/dev/null`
  const { stdout } = await onHost(context, script, { echo: false, isPrivate: true })
  const at = stdout.lastIndexOf('#\n')
  for (const line of stdout.slice(0, at).split('\n')) {
    if (line.trim()) add(line, 'dim')
  }
  const sockets = stdout.slice(at + 2)
  const listening = listeningPorts(sockets)
  if (sockets.trim()) {
    const shown = listening.map(({ port, loopback }) => `${loopback ? '127.0.0.1' : '*'}:${port}`)
    add(`Listening inside ${container}: ${shown.join(', ') || 'nothing'}.`)
  }
  const error = (message: string, ...causes: string[]) =>
    new StepError(message, causes, { toolId: null, code: 'silent' })
  const own = listening.find(({ port }) => port === containerPort)
  if (own?.loopback) {
    return error(
      `The app listens on 127.0.0.1:${containerPort} inside the new container: Docker can’t reach it there.`,
      `Make the app listen on 0.0.0.0: HOST or HOSTNAME=0.0.0.0 in the ${setupName(context)}’s variables (or the test environment’s, ${stageCalled(context.project.stages, 'deploy_test')}).`,
    )
  }
  const silent = `Nothing answers on port ${containerPort} inside the new container`
  const [other, ...more] = listening.filter(({ loopback }) => !loopback).map(({ port }) => port)
  if (!own && other) {
    const port = setup?.env.PORT
    return error(
      `${silent}: the app listens on ${[other, ...more].join(', ')}.`,
      `Set the app’s row (the first) in the ${setupName(context)}’s Ports to ${other} → ${setup?.ports?.[0]?.host ?? hostPort}.`,
      port
        ? `It was started with PORT=${port}, and it doesn’t listen there: the port comes from elsewhere (its start command or config).`
        : 'It doesn’t read a PORT variable: its port comes from its start command or config.',
    )
  }
  return error(
    `${silent}.`,
    own
      ? `It listens on ${containerPort} but doesn’t answer HTTP on host port ${hostPort} yet.`
      : `The app listens on another port than ${containerPort}.`,
    'It takes longer than 2 minutes to start: its last log lines tell why.',
  )
}
