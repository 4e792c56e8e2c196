// Looks for updates of the application, and downloads and installs them when the user asks for that. `snapshot` has
// all that the screens show of it.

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
  /** Answers why this installation can't be updated, so that nothing is downloaded in vain. Null: it can. */
  whyNotInstallable?: () => Promise<UpdateFailure | null>
  /**
   * Makes everything ready for the new version, so that only this
   * one has to end. "kept": the user goes on with this one.
   */
  apply?: (plan: InstallPlan) => Promise<'ready' | 'kept'>
  /** Ends the application. */
  quit?: () => void
  /** A new version that was installed and didn't start, so that this one is back. */
  failedVersion?: string | null
}

/** Why the server is asked. "resume": the computer has woken up. */
type Reason = 'startup' | 'manual' | 'scheduled' | 'resume'

const MIN_TIMER_MS = 1000
/** A timer with a longer time would fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1
/** When the application still runs so long after an install has begun, the install was given up. */
const GIVEN_UP_MS = 65_000

export class UpdateService {
  readonly #services: UpdateServices
  readonly #core: UpdateCore
  readonly #downloads: Downloads
  #check: UpdateSnapshot['check']
  /** The newest release that the server has. */
  #release: Release | null = null
  /** The same release as the screens get it, when it is newer than this version. */
  #available: AvailableUpdate | null = null
  #apply: ApplyState = { status: 'idle' }
  #restored: Promise<void> | null = null
  #started: Promise<void> | null = null
  #stopped = false
  #runningCheck: { done: Promise<void>; stop: AbortController } | null = null
  #timer: NodeJS.Timeout | undefined
  /** The version that listeners were told of last: they are told once of each. */
  #announced: string | null = null

  constructor(services: UpdateServices) {
    this.#services = services
    const { config, http, store, now = Date.now, failedVersion, whyNotInstallable } = services
    const channel = resolveChannel(config.channelOverride, null, config.defaultChannel)
    this.#core = new UpdateCore({ config, http, store, now }, channel, () => this.snapshot())
    this.#downloads = new Downloads(this.#core, whyNotInstallable)
    if (failedVersion) this.#apply = this.#failedStart(failedVersion)
    this.#check = {
      status: config.enabled ? 'idle' : 'disabled',
      lastSuccessAt: null,
      lastAttemptAt: null,
      nextCheckAt: null,
      error: null,
    }
  }

  /** Checks for the first time. Later checks follow by themselves. */
  start(): Promise<void> {
    this.#started ??= this.restore().then(async () => void (await this.check('startup')))
    return this.#started
  }

  /** Loads what the last run of the application has stored. */
  restore(): Promise<void> {
    this.#restored ??= this.#load()
    return this.#restored
  }

  /** Ends everything. Answers that still arrive change nothing. */
  stop(): void {
    this.#stopped = true
    clearTimeout(this.#timer)
    this.#runningCheck?.stop.abort()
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
      // Screens don't get where the installer lies, and how it was verified.
      download: download.status === 'ready' ? { status: 'ready', version: download.version } : download,
      apply: this.#apply,
    }
  }

  on<E extends keyof UpdateEvents>(event: E, listener: (value: UpdateEvents[E]) => void): () => void {
    return this.#core.on(event, listener)
  }

  /** Asks the server for the newest release, if that is due. Never throws: the snapshot says what went wrong. */
  async check(reason: Reason = 'manual'): Promise<UpdateSnapshot> {
    await this.restore()
    if (!this.#core.config.enabled || this.#stopped) return this.snapshot()
    const isDue = reason === 'startup' || reason === 'manual' || this.#core.now() >= this.#nextCheckTime()
    if (this.#runningCheck || isDue) {
      this.#runningCheck ??= this.#startCheck(reason)
      await this.#runningCheck.done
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
    const outdatedCheck = this.#runningCheck
    outdatedCheck?.stop.abort()
    this.#release = null
    this.#available = null
    const status = config.enabled ? 'idle' : 'disabled'
    this.#check = { ...this.#check, status, lastSuccessAt: null, error: null }
    // Until the new channel has answered, nothing is on offer, so no download is kept.
    await this.#downloads.keepOnly()
    this.#core.announceChange()
    await outdatedCheck?.done
    return this.check('manual')
  }

  #startCheck(reason: Reason) {
    const stop = new AbortController()
    const { log } = this.#core
    const channel = this.#core.channel
    /** An answer doesn't count when the user has changed the channel meanwhile. */
    const isWanted = () => channel === this.#core.channel && !this.#stopped
    const run = async () => {
      log.info(`checking ${channel} (${reason})`)
      this.#check = { ...this.#check, status: 'checking', lastAttemptAt: this.#core.currentTime() }
      this.#core.announceChange()
      try {
        const release = await this.#services.source.latest(channel, stop.signal)
        if (isWanted()) await this.#noteRelease(release)
      } catch (thrown) {
        if (isWanted()) this.#noteFailure(asFailure(thrown))
      } finally {
        this.#runningCheck = null
        this.#schedule()
      }
    }
    return { done: run(), stop }
  }

  /** The server has answered: notes its newest release, and offers it when it is newer than this version. */
  async #noteRelease(release: Release): Promise<void> {
    const { config, log } = this.#core
    const { currentVersion: installedVersion } = config
    const checkedAt = this.#core.currentTime()
    this.#release = release
    this.#available = this.#offerFor(release, checkedAt)
    const status = this.#available ? 'available' : 'up-to-date'
    this.#check = {
      ...this.#check,
      status,
      lastSuccessAt: checkedAt,
      lastAttemptAt: checkedAt,
      error: null,
    }
    await this.#downloads.keepOnly(this.#available?.version)
    this.#core.persist({
      lastCheck: { at: checkedAt, channel: this.#core.channel, installedVersion, release },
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
  #noteFailure(failure: UpdateFailure): void {
    const error = this.#core.errorOf(failure)
    const count = (this.#core.stored.failures?.count ?? 0) + 1
    this.#check = { ...this.#check, status: 'failed', lastAttemptAt: error.at, error }
    this.#core.persist({ failures: { count, at: error.at, error } })
    const inARow = count > 1 ? `, ${count} in a row` : ''
    this.#core.log.warn(`check failed (${error.code}${inARow}): ${error.message}`)
    this.#core.emit('error', { phase: 'check', error })
  }

  /** What the screens get of a release. Null when it isn't newer than this version. */
  #offerFor(release: Release, checkedAt: string): AvailableUpdate | null {
    const { currentVersion } = this.#core.config
    const { version, channel, releasedAt, notes, minimumVersion, artifact } = release
    if (!isNewerVersion(version, currentVersion)) return null
    const { kind, fileName, size } = artifact
    const earlierOffer = this.#available?.version === version ? this.#available : null
    return {
      version,
      currentVersion,
      channel,
      releasedAt,
      notes,
      mandatory: minimumVersion !== null && compareVersions(currentVersion, minimumVersion) === -1,
      artifact: { kind, fileName, size },
      detectedAt: earlierOffer?.detectedAt ?? checkedAt,
    }
  }

  #nextCheckTime(): number {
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
    const delay = Math.min(Math.max(this.#nextCheckTime() - now, MIN_TIMER_MS), MAX_TIMER_MS)
    this.#check = { ...this.#check, nextCheckAt: new Date(now + delay).toISOString() }
    this.#timer = setTimeout(() => void this.check('scheduled'), delay).unref()
    this.#core.announceChange()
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
      log.info(
        `on: ${currentVersion} on ${this.#core.channel}, ${this.#services.source.name} at ${releasesUrl}`,
      )
    } else {
      log.info(`off: ${config.disabledReason}`)
    }
    this.#core.announceChange()
  }

  #restoreCheck(): void {
    const { lastCheck, failures } = this.#core.stored
    const isOfChannel = lastCheck?.channel === this.#core.channel
    if (isOfChannel && lastCheck.installedVersion === this.#core.config.currentVersion) {
      const { at, release } = lastCheck
      this.#release = release
      this.#available = this.#offerFor(release, at)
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
    await this.#downloads.discard()
    this.#core.announceChange()
  }

  /** Installs what was downloaded. When it is called again meanwhile, that joins the install that has begun. */
  install = onceAtATime(() => this.#install())

  async #install(): Promise<void> {
    await this.restore()
    this.#refuseWhenOff()
    const { log } = this.#core
    const { apply, quit } = this.#services
    if (!apply) throw new UpdateFailure('unavailable', 'This run has no installer to apply.')

    const plan = await this.#downloads.prepareInstall()
    const { version, kind, targetAppPath } = plan
    this.#apply = { status: 'installing', version }
    this.#core.announceChange()
    log.info(`installing ${version} (${kind}) → ${targetAppPath ?? 'no app to replace'}`)
    let outcome: 'ready' | 'kept'
    try {
      outcome = await apply(plan)
    } catch (thrown) {
      throw this.#installFailure(version, thrown)
    }
    if (outcome === 'kept') {
      log.info(`install of ${version} put off: the user keeps working`)
      this.#apply = { status: 'idle' }
      this.#core.announceChange()
      return
    }

    log.info(`install of ${version} handed to the ${kind} installer; quitting`)
    quit?.()
    // Work that has begun in the meantime can keep the application
    // open. Then the install was given up, and can begin again.
    setTimeout(() => {
      this.#apply = { status: 'idle' }
      this.#core.announceChange()
    }, GIVEN_UP_MS).unref()
  }

  /** Notes and announces that an install has failed, and answers the failure. */
  #installFailure(version: string, thrown: unknown): UpdateFailure {
    const failure = asFailure(thrown, 'install_failed')
    const error = this.#core.errorOf(failure)
    this.#apply = { status: 'failed', version, error }
    this.#core.log.error(`install of ${version} failed (${error.code}): ${error.message}`)
    this.#core.announceChange()
    this.#core.emit('error', { phase: 'install', error })
    return failure
  }

  /** What the screens get when a new version was installed and didn't start. */
  #failedStart(version: string): ApplyState {
    const { currentVersion } = this.#core.config
    const message = `${version} didn’t start on this computer, so ${currentVersion} is back.`
    return { status: 'failed', version, error: toError(new UpdateFailure('install_failed', message)) }
  }

  #refuseWhenOff(): void {
    const { enabled, disabledReason } = this.#core.config
    if (!enabled) throw new UpdateFailure('disabled', `Updates are off: ${disabledReason}`)
  }
}
