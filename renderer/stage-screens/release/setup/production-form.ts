/** Production's setup as it is typed, and what is saved of it. */
import type { DeployRoute } from '../../../../main/deploy/records'
import type { ProductionConfig, ProductionSetupInput } from '../../../../main/stages/release/records'
import {
  type ExtraHostRow,
  extraHostRows,
  extraHostValues,
  type PortRow,
  portRows,
  portValues,
} from '../../common/deploy/rows'
import { pathsOf } from '../../common/deploy/text-entry'

export interface ProductionForm {
  hostname: string
  dnsTarget: string
  ports: PortRow[]
  smokePaths: string
  /** Lines "NAME=value", laid over the stored ones. */
  env: string
  envRemove: string[]
  migrationCommand: string
  extraHosts: ExtraHostRow[]
  proxied: boolean
}

export const productionForm = (config: ProductionConfig | null): ProductionForm => ({
  hostname: config?.hostname ?? '',
  // One that follows from something else isn't made the setup's own by saving it.
  dnsTarget: config?.dnsTargetFrom === 'setup' ? config.dnsTarget : '',
  ports: config?.ports.length
    ? portRows(config.ports)
    : [{ container: config ? String(config.containerPort) : '', host: '' }],
  smokePaths: config?.smokePaths.join(' ') ?? '',
  env: '',
  envRemove: [],
  migrationCommand: config?.migrationCommand ?? '',
  extraHosts: extraHostRows(config?.extraHosts),
  proxied: config?.proxied ?? false,
})

/** What a route has no use for is left out, and keeps its value. */
export function productionInput(form: ProductionForm, route: DeployRoute): ProductionSetupInput {
  const onHost = route === 'docker'
  const { hostname, env, envRemove } = form
  return {
    hostname,
    dnsTarget: (onHost && form.dnsTarget) || null,
    smokePaths: pathsOf(form.smokePaths),
    migrationCommand: (onHost && form.migrationCommand) || null,
    proxied: onHost && form.proxied,
    ...(onHost && { extraHosts: extraHostValues(form.extraHosts), ports: portValues(form.ports) }),
    ...(route !== 'github_actions' && { env, envRemove }),
  }
}
