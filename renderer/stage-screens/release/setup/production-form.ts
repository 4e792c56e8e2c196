/** Turns production’s setup into the values of the dialog’s fields, and those back into what is saved. */
import type { DeployRoute } from '../../../../main/deploy/records'
import type { ProductionConfig, ProductionSetupInput } from '../../../../main/stages/release/records'
import { pathsOf } from '../../common/deploy/fields'
import {
  type ExtraHostRow,
  extraHostRows,
  extraHostValues,
  type PortRow,
  portRows,
  portValues,
} from '../../common/deploy/rows'

export interface ProductionForm {
  hostname: string
  dnsTarget: string
  ports: PortRow[]
  smokePaths: string
  /** New variables, each as a line "NAME=value". Stored ones aren’t shown, and stay unless they are named here. */
  env: string
  /** Names of stored variables that are taken away. */
  envRemove: string[]
  migrationCommand: string
  extraHosts: ExtraHostRow[]
  proxied: boolean
}

export const productionForm = (config: ProductionConfig | null): ProductionForm => ({
  hostname: config?.hostname ?? '',
  // A default stays a default: it isn’t written into the field, or saving would make it the setup’s own.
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

/** Fields that the dialog doesn’t show for this way of deploying are left out, and keep their stored value. */
export function productionInput(form: ProductionForm, route: DeployRoute): ProductionSetupInput {
  const isOnHost = route === 'docker'
  const { hostname, env, envRemove } = form
  return {
    hostname,
    dnsTarget: (isOnHost && form.dnsTarget) || null,
    smokePaths: pathsOf(form.smokePaths),
    migrationCommand: (isOnHost && form.migrationCommand) || null,
    proxied: isOnHost && form.proxied,
    ...(isOnHost && { extraHosts: extraHostValues(form.extraHosts), ports: portValues(form.ports) }),
    ...(route !== 'github_actions' && { env, envRemove }),
  }
}
