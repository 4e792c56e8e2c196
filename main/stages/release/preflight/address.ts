// Checks before a first release whether its address already shows another site: the release would take its place.

import { findProxyHost, type ProxyHost, readProxyLogin, signIn } from '../../../connectors'
import { within } from '../../../core/time-limit'
import { addressesOf } from '../../../deploy/dns/lookup'
import { cloudflareReady, zoneInfo } from '../../../deploy/dns/records'
import { allContainers, type HostContainer } from '../../../deploy/host/containers'
import type { Live, Stage10Memory } from '../memory'
import { contextFor } from '../record/live'
import type { LocalCheck } from '../records'

const ASK_MS = 20_000

/**
 * Null: the address is free or shows this product already, or this computer is no Cloudflare user's. Throws when the proxy or the host behind
 * it doesn't answer.
 */
export async function addressFreeCheck(record: Stage10Memory, live: Live | null): Promise<LocalCheck | null> {
  const { config, project } = record
  const login = await readProxyLogin()
  if (!config || !login || live?.version || live?.container) return null
  const { hostname, dnsTarget } = config
  const signal = within(ASK_MS)
  const plans = Object.values(record.entries).map(({ plan }) => plan)

  const proxyHost = await findProxyHost(await signIn(login, signal), hostname, signal)
  const isOwn = plans.some(
    plan => plan.forwardHost === proxyHost?.forward_host && plan.hostPort === proxyHost.forward_port,
  )
  if (proxyHost?.enabled && !isOwn) {
    const owner = await containerBehind(record, proxyHost, signal)
    if (!owner) return takenCheck(hostname, `${proxyHost.forward_host}:${proxyHost.forward_port}`)
    if (owner.project !== project.id) {
      const detail = `${hostname} is the address of another product: it leads to ${owner.name}. Give this one its own in the production setup.`
      return { passed: false, detail, toolId: null }
    }
  }

  // A name that has led to the proxy before belongs to this product, or to nobody.
  if (proxyHost || plans.some(plan => plan.hostname === hostname) || !(await cloudflareReady())) return null
  const zone = await zoneInfo(hostname, signal)
  // What was found the last time still holds.
  if (!zone) return record.local.address_free ?? unknownCheck(hostname)
  const dnsRecord = zone.record
  const isFree = !dnsRecord || [dnsTarget, ...(await addressesOf(dnsTarget))].includes(dnsRecord.content)
  return isFree ? null : takenCheck(hostname, dnsRecord.content)
}

/** The container on the user's host that the proxy leads to, if there is one. One that runs comes before those that have ended. */
async function containerBehind(
  record: Stage10Memory,
  { forward_host, forward_port }: ProxyHost,
  signal: AbortSignal,
): Promise<HostContainer | undefined> {
  const isOnUsersHost = [record.host?.host, record.testSetup?.forwardHost].includes(forward_host)
  if (!isOnUsersHost) return undefined
  const containers = await allContainers(await contextFor(record, signal))
  const onPort = containers.filter(({ port }) => port === forward_port)
  return onPort.find(({ running }) => running) ?? onPort[0]
}

/** Asks people while Cloudflare can't tell: the release would write over another site's record. */
const unknownCheck = (hostname: string): LocalCheck => ({
  passed: false,
  detail: `Cloudflare can’t be asked now whether ${hostname} shows another site: this release would take its place.`,
  toolId: null,
  asks: `unknown ${hostname}`,
})

/**
 * Asks people to confirm that the release may take the address. `place` is where the other site is: "10.0.0.9:8080". If that is
 * another one later, `asks` has changed, and they are asked again.
 */
const takenCheck = (hostname: string, place: string): LocalCheck => ({
  passed: false,
  detail: `${hostname} shows another site now, at ${place}: this release takes its place. “Roll back” gives it back.`,
  toolId: null,
  asks: `taken ${hostname} ${place}`,
})
