// The one place that knows how updates stand: what was found, what was downloaded, and when the server is asked next.
// Nothing is downloaded or installed unless somebody asks for it.

import { onceAtATime } from '../core/once-at-a-time'
import { parseChannel, resolveChannel, type UpdateConfig } from './config'
import { UpdateCore, type UpdateEvents } from './core'
import { Downloads } from './download/downloads'
import { asFailure, toError, UpdateFailure } from './failures'
import type { UpdateTransport } from './http'
import type { ApplyState, AvailableUpdate, UpdateSnapshot } from './records'
import type { InstallPlan, Release, ReleaseSource } from './releases'
import { nextCheckAt } from './schedule'
import type { StateStore } from './state-file'
import { compareVersions, isNewerVersion } from './versions'

export interface UpdateServices {
  config: UpdateConfig
  source: ReleaseSource
  store: StateStore
  http: UpdateTransport
  now?: () => number
  /** Why this installation can't be replaced, before anything is downloaded for it. */
  mayInstall?: () => Promise<UpdateFailure | null>
  /** Makes everything ready for the new version to take over. "kept": the user goes on working with this one. */
  apply?: (plan: InstallPlan) => Promise<'ready' | 'kept'>
  /** Ends the application. */
  quit?: () => void
  /** A version that was installed and showed no window, so that this one is back. */
  notStarted?: string | null
}

type Reason = 'startup' | 'manual' | 'scheduled' | 'resume'

const MIN_TIMER_MS = 1000
const MAX_TIMER_MS = 2 ** 31 - 1
const GIVEN_UP_MS = 65_000

export class UpdateService {
  readonly #with: UpdateServices
  readonly #core: UpdateCore
  readonly #downloads: Downloads
  #check: UpdateSnapshot['check']
  #release: Release | null = null
  #available: AvailableUpdate | null = null
  #apply: ApplyState = { status: 'idle' }
  #restored: Promise<void> | null = null
  #started: Promise<void> | null = null
  #stopped = false
  #asking: { done: Promise<void>; stop: AbortController } | null = null
  #timer: NodeJS.Timeout | undefined
  #announced: string | null = null

  constructor(services: UpdateServices) {
    this.#with = services
    const { config, http, store, now = Date.now, notStarted, mayInstall } = services
    const channel = resolveChannel(config.channelOverride, null, config.defaultChannel)
    this.#core = new UpdateCore({ config, http, store, now }, channel, () => this.snapshot())
    this.#downloads = new Downloads(this.#core, mayInstall)
    if (notStarted) this.#apply = this.#goneBackFrom(notStarted)
    this.#check = {
      status: config.enabled ? 'idle' : 'disabled',
      lastSuccessAt: null,
      lastAttemptAt: null,
      nextCheckAt: null,
      error: null,
    }
  }

  start(): Promise<void> {
    this.#started ??= this.restore().then(async () => void (await this.check('startup')))
    return this.#started
  }

  restore(): Promise<void> {
    this.#restored ??= this.#load()
    return this.#restored
  }

  /** Late answers change nothing any more. */
  stop(): void {
    this.#stopped = true
    clearTimeout(this.#timer)
    this.#asking?.stop.abort()
    this.#downloads.cancel()
  }

  snapshot(): UpdateSnapshot {
    const { enabled, disabledReason, install, currentVersion } = this.#core.config
    const download = this.#downloads.state
    return {
      enabled,
      disabledReason,
      canInstall: install.appPath !== null,
      channel: this.#core.channel,
      currentVersion,
      check: this.#check,
      available: this.#available,
      // Where the installer lies and how it was verified is nothing for a page to know.
      download: download.status === 'ready' ? { status: 'ready', version: download.version } : download,
      apply: this.#apply,
    }
  }

  on<E extends keyof UpdateEvents>(event: E, listener: (value: UpdateEvents[E]) => void): () => void {
    return this.#core.on(event, listener)
  }

  /** Never fails: what went wrong is in the snapshot. */
  async check(reason: Reason = 'manual'): Promise<UpdateSnapshot> {
    await this.restore()
    if (!this.#core.config.enabled || this.#stopped) return this.snapshot()
    const isDue = reason === 'startup' || reason === 'manual' || this.#core.now() >= this.#nextCheck()
    if (this.#asking || isDue) {
      this.#asking ??= this.#ask(reason)
      await this.#asking.done
    } else {
      this.#schedule()
    }
    return this.snapshot()
  }

  async setChannel(value: unknown): Promise<UpdateSnapshot> {
    const choice = parseChannel(value)
    if (!choice) throw new Error(`Unknown update channel: ${value}`)
    await this.restore()
    const { config, log } = this.#core
    this.#core.persist({ channel: choice })
    const channel = resolveChannel(config.channelOverride, choice, config.defaultChannel)
    if (channel === this.#core.channel) {
      if (channel !== choice) {
        log.info(`channel ${choice} saved; PLOVIN_UPDATE_CHANNEL keeps ${channel} for this run`)
      }
      return this.snapshot()
    }
    log.info(`channel ${this.#core.channel} → ${channel}`)
    this.#core.channel = channel
    const asking = this.#asking
    asking?.stop.abort()
    this.#release = null
    this.#available = null
    const status = config.enabled ? 'idle' : 'disabled'
    this.#check = { ...this.#check, status, lastSuccessAt: null, error: null }
    await this.#downloads.settle()
    this.#core.changed()
    await asking?.done
    return this.check('manual')
  }

  #ask(reason: Reason) {
    const stop = new AbortController()
    const { log } = this.#core
    const channel = this.#core.channel
    const counts = () => channel === this.#core.channel && !this.#stopped
    const run = async () => {
      log.info(`checking ${channel} (${reason})`)
      this.#check = { ...this.#check, status: 'checking', lastAttemptAt: this.#core.time() }
      this.#core.changed()
      try {
        const release = await this.#with.source.latest(channel, stop.signal)
        if (counts()) await this.#found(release)
      } catch (thrown) {
        if (counts()) this.#notFound(asFailure(thrown))
      } finally {
        this.#asking = null
        this.#schedule()
      }
    }
    return { done: run(), stop }
  }

  async #found(release: Release): Promise<void> {
    const { config, log } = this.#core
    const { currentVersion: installedVersion } = config
    const at = this.#core.time()
    this.#release = release
    this.#available = this.#offerOf(release, at)
    const status = this.#available ? 'available' : 'up-to-date'
    this.#check = { ...this.#check, status, lastSuccessAt: at, lastAttemptAt: at, error: null }
    await this.#downloads.settle(this.#available?.version)
    this.#core.persist({
      lastCheck: { at, channel: this.#core.channel, installedVersion, release },
      failures: null,
    })
    if (!this.#available) {
      log.info(`up to date: ${installedVersion} installed, ${this.#core.channel} has ${release.version}`)
      return
    }
    const minimum = this.#available.mandatory ? `, below the minimum ${release.minimumVersion}` : ''
    const installed = `(${installedVersion} installed${minimum})`
    log.info(`${release.version} available on ${this.#core.channel} ${installed}`)
    if (this.#announced === release.version) return
    this.#announced = release.version
    this.#core.emit('available', this.#available)
  }

  /** Notes that a check for updates has failed. An update that was found earlier can still be installed. */
  #notFound(failure: UpdateFailure): void {
    const error = this.#core.errorOf(failure)
    const count = (this.#core.stored.failures?.count ?? 0) + 1
    this.#check = { ...this.#check, status: 'failed', lastAttemptAt: error.at, error }
    this.#core.persist({ failures: { count, at: error.at, error } })
    const inARow = count > 1 ? `, ${count} in a row` : ''
    this.#core.log.warn(`check failed (${error.code}${inARow}): ${error.message}`)
    this.#core.emit('error', { phase: 'check', error })
  }

  #offerOf(release: Release, at: string): AvailableUpdate | null {
    const { currentVersion } = this.#core.config
    const { version, channel, releasedAt, notes, minimumVersion, artifact } = release
    if (!isNewerVersion(version, currentVersion)) return null
    const { kind, fileName, size } = artifact
    return {
      version,
      currentVersion,
      channel,
      releasedAt,
      notes,
      mandatory: minimumVersion !== null && compareVersions(currentVersion, minimumVersion) === -1,
      artifact: { kind, fileName, size },
      detectedAt: this.#available?.version === version ? this.#available.detectedAt : at,
    }
  }

  #nextCheck(): number {
    const { currentVersion, checkIntervalMs, failureRetryMs } = this.#core.config
    return nextCheckAt({
      now: this.#core.now(),
      channel: this.#core.channel,
      installedVersion: currentVersion,
      intervalMs: checkIntervalMs,
      failureRetryMs,
      lastSuccess: this.#core.stored.lastCheck,
      failures: this.#core.stored.failures,
    })
  }

  #schedule(): void {
    clearTimeout(this.#timer)
    if (!this.#core.config.enabled || this.#stopped) return
    const now = this.#core.now()
    const delay = Math.min(Math.max(this.#nextCheck() - now, MIN_TIMER_MS), MAX_TIMER_MS)
    this.#check = { ...this.#check, nextCheckAt: new Date(now + delay).toISOString() }
    this.#timer = setTimeout(() => void this.check('scheduled'), delay).unref()
    this.#core.changed()
  }

  async #load(): Promise<void> {
    const { config, log } = this.#core
    this.#core.read()
    this.#core.channel = resolveChannel(
      config.channelOverride,
      this.#core.stored.channel,
      config.defaultChannel,
    )
    if (config.enabled) {
      this.#restoreCheck()
      this.#downloads.restore()
      await this.#downloads.sweep()
      const { currentVersion, releasesUrl } = config
      log.info(`on: ${currentVersion} on ${this.#core.channel}, ${this.#with.source.name} at ${releasesUrl}`)
    } else {
      log.info(`off: ${config.disabledReason}`)
    }
    this.#core.changed()
  }

  #restoreCheck(): void {
    const { lastCheck, failures } = this.#core.stored
    const isOurs = lastCheck?.channel === this.#core.channel
    if (isOurs && lastCheck.installedVersion === this.#core.config.currentVersion) {
      const { at, release } = lastCheck
      this.#release = release
      this.#available = this.#offerOf(release, at)
      const status = this.#available ? 'available' : 'up-to-date'
      this.#check = { ...this.#check, status, lastSuccessAt: at, lastAttemptAt: at }
      if (this.#available) {
        this.#core.log.info(`restored: ${release.version} available (checked ${at})`)
      }
    }
    if (failures) this.#check = { ...this.#check, lastAttemptAt: failures.at, error: failures.error }
  }

  async download(): Promise<UpdateSnapshot['download']> {
    await this.restore()
    this.#refuseWhenOff()
    const release = this.#release
    if (!release || this.#available?.version !== release.version) {
      throw new UpdateFailure('unavailable', 'No newer version to download.')
    }
    await this.#downloads.fetch(release)
    return this.snapshot().download
  }

  cancelDownload(): void {
    this.#downloads.cancel()
  }

  async discardDownload(): Promise<void> {
    await this.#downloads.end()
    this.#core.changed()
  }

  /** Once at a time, however often it is asked for. */
  install = onceAtATime(() => this.#install())

  async #install(): Promise<void> {
    await this.restore()
    this.#refuseWhenOff()
    const { log } = this.#core
    const { apply, quit } = this.#with
    if (!apply) throw new UpdateFailure('unavailable', 'This run has no installer to apply.')
    const plan = await this.#downloads.prepare()
    const { version, kind, targetAppPath } = plan
    this.#apply = { status: 'installing', version }
    this.#core.changed()
    log.info(`installing ${version} (${kind}) → ${targetAppPath ?? 'no app to replace'}`)
    let outcome: 'ready' | 'kept'
    try {
      outcome = await apply(plan)
    } catch (thrown) {
      const failure = asFailure(thrown, 'install_failed')
      const error = this.#core.errorOf(failure)
      this.#apply = { status: 'failed', version, error }
      log.error(`install of ${version} failed (${error.code}): ${error.message}`)
      this.#core.changed()
      this.#core.emit('error', { phase: 'install', error })
      throw failure
    }
    if (outcome === 'kept') {
      log.info(`install of ${version} put off: the user keeps working`)
      this.#apply = { status: 'idle' }
      this.#core.changed()
      return
    }
    log.info(`install of ${version} handed to the ${kind} installer; quitting`)
    quit?.()
    // Work that has begun in the meantime can keep the application open. Then the install is given up.
    setTimeout(() => {
      this.#apply = { status: 'idle' }
      this.#core.changed()
    }, GIVEN_UP_MS).unref()
  }

  #goneBackFrom(version: string): ApplyState {
    const { currentVersion } = this.#core.config
    const message = `${version} didn’t start on this computer, so ${currentVersion} is back.`
    return { status: 'failed', version, error: toError(new UpdateFailure('install_failed', message)) }
  }

  #refuseWhenOff(): void {
    const { enabled, disabledReason } = this.#core.config
    if (!enabled) throw new UpdateFailure('disabled', `Updates are off: ${disabledReason}`)
  }
}
