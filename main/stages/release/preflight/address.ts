// Whether the production name shows something else than this product: a first release would take it from there.

import { findProxyHost, readProxyLogin, signIn } from '../../../connectors'
import { within } from '../../../core/time-limit'
import { addressesOf } from '../../../deploy/dns/lookup'
import { cloudflareReady, zoneInfo } from '../../../deploy/dns/records'
import { allContainers } from '../../../deploy/host/containers'
import type { Live, Stage10Memory } from '../memory'
import { contextFor } from '../record/live'
import type { LocalCheck } from '../records'

const ASK_MS = 20_000

/** Null: it is free, or the product's own already. Throws where that can't be told. */
export async function freeCheck(record: Stage10Memory, live: Live | null): Promise<LocalCheck | null> {
  const { config, project } = record
  const login = await readProxyLogin()
  if (!config || !login || live?.version || live?.container) return null
  const { hostname, dnsTarget } = config
  const signal = within(ASK_MS)
  const plans = Object.values(record.entries).map(({ plan }) => plan)
  const host = await findProxyHost(await signIn(login, signal), hostname, signal)
  const isOwn = plans.some(
    plan => plan.forwardHost === host?.forward_host && plan.hostPort === host.forward_port,
  )
  if (host?.enabled && !isOwn) {
    const at = `${host.forward_host}:${host.forward_port}`
    const isHere = [record.host?.host, record.testSetup?.forwardHost].includes(host.forward_host)
    const there = isHere
      ? (await allContainers(await contextFor(record, signal))).filter(
          ({ port }) => port === host.forward_port,
        )
      : []
    const owner = there.find(({ running }) => running) ?? there[0]
    if (owner && owner.project !== project.id) {
      const detail = `${hostname} is the address of another product: it leads to ${owner.name}. Give this one its own in the production setup.`
      return { passed: false, detail, toolId: null }
    }
    if (!owner) return taken(hostname, at)
  }
  // A name that has led to the proxy is this product's, or nobody's.
  if (host || plans.some(plan => plan.hostname === hostname) || !(await cloudflareReady())) return null
  const dnsRecord = (await zoneInfo(hostname, signal))?.record
  const isFree = !dnsRecord || [dnsTarget, ...(await addressesOf(dnsTarget))].includes(dnsRecord.content)
  return isFree ? null : taken(hostname, dnsRecord.content)
}

const taken = (hostname: string, at: string): LocalCheck => ({
  passed: false,
  detail: `${hostname} shows another site now, at ${at}: this release takes its place. “Roll back” gives it back.`,
  toolId: null,
  asks: `taken ${hostname} ${at}`,
})
