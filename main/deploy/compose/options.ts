// What a setup gives its containers besides variables and ports: as "docker run" takes it, and as a compose file has it.

import type { DeploySetup } from '../../../common/deploy-setup'
import { shellQuoted } from '../../core/process'
import { mergeExtraHosts } from './extra-hosts'
import type { ServiceDefinition } from './model'

type Setup = Partial<DeploySetup> | null

/** For a product that is a single container. */
export const runOptions = (setup: Setup): string[] =>
  (setup?.extraHosts ?? []).map(entry => `--add-host ${shellQuoted(entry)}`)

/**
 * For every service of a compose file, databases too: a worker looks up the same names as the application. What only the
 * application's own container is to have, such as a limit, belongs in `routedService`. Where the setup says nothing, the service
 * keeps what the compose file gives it.
 */
export const composeOptions = (setup: Setup, service: ServiceDefinition): Partial<ServiceDefinition> =>
  setup?.extraHosts?.length ? { extra_hosts: mergeExtraHosts(service.extra_hosts, setup.extraHosts) } : {}
