// Where production is after a release, in the words in which the pipeline service keeps it for the whole team.

import { VERCEL_CNAME } from '../../../core/bridge/test-deploy'
import { siteOrigin } from '../../../core/config'
import type { EnvironmentRecord } from '../../../deploy/records'
import type { ReleaseEntry } from '../records'

type Place = Pick<EnvironmentRecord, 'url' | 'host' | 'container' | 'proxy' | 'dns'>

/** Where visitors open the release: "https://shop.example.com" */
export const addressOf = ({ plan, config }: ReleaseEntry): string =>
  siteOrigin(config.hostname, { https: plan.route !== 'docker' || plan.https })

/**
 * Describes the place from the plan and the config the release was published with, not from the
 * setup of today. Vercel and GitHub Actions return early; what remains is Docker.
 */
export function placeOf(entry: ReleaseEntry): Place {
  const { plan, config } = entry
  const { hostname } = config
  const url = addressOf(entry)
  if (plan.vercel) {
    const { team, project, url: container } = plan.vercel
    const host = `Vercel · ${team} / ${project}`
    return { url, host, container, proxy: hostname, dns: `${hostname} → ${VERCEL_CNAME}` }
  }
  if (plan.githubActions) {
    const { workflow, url: published } = plan.githubActions
    const target = published && URL.canParse(published) ? new URL(published).host : config.dnsTarget
    const host = `GitHub Actions · ${workflow}`
    return { url, host, container: published, proxy: hostname, dns: `${hostname} → ${target}` }
  }
  // `hostPort` is null until the container has been started, so this is for a plan that has its
  // port: 3001 reads "shop.example.com → :3001".
  return {
    url,
    host: plan.host,
    container: plan.container,
    proxy: `${hostname} → :${plan.hostPort}`,
    dns: `${hostname} → ${config.dnsTarget}`,
  }
}
