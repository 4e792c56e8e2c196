// What a setup gives its containers besides variables and ports: as "docker run" takes it, and as a compose file has it.

import type { DeploySetup } from '../../../common/deploy-setup'
import { shellQuoted } from '../../core/process'
import { mergeExtraHosts } from './extra-hosts'
import type { ServiceDefinition } from './model'

type Setup = Partial<DeploySetup> | null

export const runOptions = (setup: Setup): string[] =>
  (setup?.extraHosts ?? []).map(entry => `--add-host ${shellQuoted(entry)}`)

/** What the service has of its own stays, where the setup says nothing about it. */
export const composeOptions = (setup: Setup, service: ServiceDefinition): Partial<ServiceDefinition> =>
  setup?.extraHosts?.length ? { extra_hosts: mergeExtraHosts(service.extra_hosts, setup.extraHosts) } : {}
