// The one place that knows how updates stand: what was found, what was downloaded, and when the server is asked next.
// Nothing is downloaded or installed unless somebody asks for it.

import { statSync } from 'node:fs'
import { readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { allowedUrl, parseChannel, resolveChannel, type UpdateConfig, userAgent } from './config'
import { fetchArtifact } from './download/fetch'
import { type DownloadEvent, type DownloadProgress, nextDownloadState } from './download/state'
import {
  hashFile,
  requireSignature,
  signedPayload,
  verifyIntegrity,
  verifySignature,
} from './download/verify'
import { asFailure, cancelled, toError, UpdateFailure } from './failures'
import { type UpdateTransport, withRetry } from './http'
import type { ApplyState, AvailableUpdate, UpdateChannel, UpdateError, UpdateSnapshot } from './records'
import type { InstallPlan, Release, ReleaseSource } from './releases'
import { nextCheckAt } from './schedule'
import { emptyState, type StateStore, type UpdateStateFile } from './state-file'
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

interface Events {
  changed: UpdateSnapshot
  /** Once for each version and run. */
  available: AvailableUpdate
  ready: InstallPlan
  error: { phase: 'check' | 'download' | 'install'; error: UpdateError }
}
type Listeners = { [E in keyof Events]: Set<(value: Events[E]) => void> }

type Reason = 'startup' | 'manual' | 'scheduled' | 'resume'

const MIN_TIMER_MS = 1000
const MAX_TIMER_MS = 2 ** 31 - 1
const PROGRESS_EVERY_MS = 250
const GIVEN_UP_MS = 65_000
const KEEP_FILES = new Set(['state.json', 'state.json.corrupt'])

export class UpdateService {
  readonly #with: UpdateServices
  readonly #now: () => number
  readonly #listeners: Listeners = {
    changed: new Set(),
    available: new Set(),
    ready: new Set(),
    error: new Set(),
  }
  #stored: UpdateStateFile = emptyState()
  #channel: UpdateChannel
  #check: UpdateSnapshot['check']
  #release: Release | null = null
  #available: AvailableUpdate | null = null
  #download: DownloadProgress = { status: 'idle' }
  #apply: ApplyState = { status: 'idle' }
  #restored: Promise<void> | null = null
  #started: Promise<void> | null = null
  #installing: Promise<void> | null = null
  #stopped = false
  #asking: { done: Promise<void>; stop: AbortController } | null = null
  #fetching: { done: Promise<void>; stop: AbortController } | null = null
  #timer: NodeJS.Timeout | undefined
  #announced: string | null = null
  #progress = { at: 0, quarter: -1 }

  constructor(services: UpdateServices) {
    this.#with = services
    this.#now = services.now ?? Date.now
    const { enabled, channelOverride, defaultChannel } = services.config
    this.#channel = resolveChannel(channelOverride, null, defaultChannel)
    if (services.notStarted) this.#apply = this.#goneBackFrom(services.notStarted)
    this.#check = {
      status: enabled ? 'idle' : 'disabled',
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
    this.#fetching?.stop.abort()
  }

  snapshot(): UpdateSnapshot {
    const { enabled, disabledReason, install, currentVersion } = this.#with.config
    const { status, ...progress } = this.#download
    return {
      enabled,
      disabledReason,
      canInstall: install.appPath !== null,
      channel: this.#channel,
      currentVersion,
      check: this.#check,
      available: this.#available,
      // Where the installer lies and how it was verified is nothing for a page to know.
      download:
        this.#download.status === 'ready'
          ? { status: 'ready', version: this.#download.version }
          : ({ status, ...progress } as UpdateSnapshot['download']),
      apply: this.#apply,
    }
  }

  on<E extends keyof Events>(event: E, listener: (value: Events[E]) => void): () => void {
    this.#listeners[event].add(listener)
    return () => void this.#listeners[event].delete(listener)
  }

  // --- Looking for a new version ---

  /** Never fails: what went wrong is in the snapshot. */
  async check(reason: Reason = 'manual'): Promise<UpdateSnapshot> {
    await this.restore()
    if (!this.#with.config.enabled || this.#stopped) return this.snapshot()
    const isDue = reason === 'startup' || reason === 'manual' || this.#now() >= this.#nextCheck()
    if (this.#asking || isDue) {
      this.#asking ??= this.#ask(reason)
      await this.#asking.done
    } else this.#schedule()
    return this.snapshot()
  }

  async setChannel(value: unknown): Promise<UpdateSnapshot> {
    const choice = parseChannel(value)
    if (!choice) throw new Error(`Unknown update channel: ${value}`)
    await this.restore()
    const { config, http } = this.#with
    this.#persist({ channel: choice })
    const channel = resolveChannel(config.channelOverride, choice, config.defaultChannel)
    if (channel === this.#channel) {
      if (channel !== choice) {
        http.log.info(`channel ${choice} saved; PLOVIN_UPDATE_CHANNEL keeps ${channel} for this run`)
      }
      return this.snapshot()
    }
    http.log.info(`channel ${this.#channel} → ${channel}`)
    this.#channel = channel
    const asking = this.#asking
    asking?.stop.abort()
    this.#release = null
    this.#available = null
    const status = config.enabled ? 'idle' : 'disabled'
    this.#check = { ...this.#check, status, lastSuccessAt: null, error: null }
    await this.#settleDownload()
    this.#changed()
    await asking?.done
    return this.check('manual')
  }

  #ask(reason: Reason) {
    const stop = new AbortController()
    const { source, http } = this.#with
    const channel = this.#channel
    const counts = () => channel === this.#channel && !this.#stopped
    const run = async () => {
      http.log.info(`checking ${channel} (${reason})`)
      this.#check = { ...this.#check, status: 'checking', lastAttemptAt: this.#time() }
      this.#changed()
      try {
        const release = await source.latest(channel, stop.signal)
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
    const { config, http } = this.#with
    const { currentVersion: installedVersion } = config
    const at = this.#time()
    this.#release = release
    this.#available = this.#offerOf(release, at)
    const status = this.#available ? 'available' : 'up-to-date'
    this.#check = { ...this.#check, status, lastSuccessAt: at, lastAttemptAt: at, error: null }
    await this.#settleDownload()
    this.#persist({ lastCheck: { at, channel: this.#channel, installedVersion, release }, failures: null })
    if (!this.#available) {
      http.log.info(`up to date: ${installedVersion} installed, ${this.#channel} has ${release.version}`)
      return
    }
    const minimum = this.#available.mandatory ? `, below the minimum ${release.minimumVersion}` : ''
    const installed = `(${installedVersion} installed${minimum})`
    http.log.info(`${release.version} available on ${this.#channel} ${installed}`)
    if (this.#announced === release.version) return
    this.#announced = release.version
    this.#emit('available', this.#available)
  }

  /** What is known already stays on offer. */
  #notFound(failure: UpdateFailure): void {
    const error = toError(failure, new Date(this.#now()))
    const count = (this.#stored.failures?.count ?? 0) + 1
    this.#check = { ...this.#check, status: 'failed', lastAttemptAt: error.at, error }
    this.#persist({ failures: { count, at: error.at, error } })
    const inARow = count > 1 ? `, ${count} in a row` : ''
    this.#with.http.log.warn(`check failed (${error.code}${inARow}): ${error.message}`)
    this.#emit('error', { phase: 'check', error })
  }

  #offerOf(release: Release, at: string): AvailableUpdate | null {
    const { currentVersion } = this.#with.config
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
    const { currentVersion, checkIntervalMs, failureRetryMs } = this.#with.config
    return nextCheckAt({
      now: this.#now(),
      channel: this.#channel,
      installedVersion: currentVersion,
      intervalMs: checkIntervalMs,
      failureRetryMs,
      lastSuccess: this.#stored.lastCheck,
      failures: this.#stored.failures,
    })
  }

  #schedule(): void {
    clearTimeout(this.#timer)
    if (!this.#with.config.enabled || this.#stopped) return
    const now = this.#now()
    const delay = Math.min(Math.max(this.#nextCheck() - now, MIN_TIMER_MS), MAX_TIMER_MS)
    this.#check = { ...this.#check, nextCheckAt: new Date(now + delay).toISOString() }
    this.#timer = setTimeout(() => void this.check('scheduled'), delay).unref()
    this.#changed()
  }

  // --- What an earlier run has left ---

  async #load(): Promise<void> {
    const { config, store, http, source } = this.#with
    this.#stored = store.read()
    this.#channel = resolveChannel(config.channelOverride, this.#stored.channel, config.defaultChannel)
    if (config.enabled) {
      this.#restoreCheck()
      this.#restoreDownload()
      await this.#sweep()
      const { currentVersion, releasesUrl } = config
      http.log.info(`on: ${currentVersion} on ${this.#channel}, ${source.name} at ${releasesUrl}`)
    } else http.log.info(`off: ${config.disabledReason}`)
    this.#changed()
  }

  #restoreCheck(): void {
    const { lastCheck, failures } = this.#stored
    const isOurs = lastCheck?.channel === this.#channel
    if (isOurs && lastCheck.installedVersion === this.#with.config.currentVersion) {
      const { at, release } = lastCheck
      this.#release = release
      this.#available = this.#offerOf(release, at)
      const status = this.#available ? 'available' : 'up-to-date'
      this.#check = { ...this.#check, status, lastSuccessAt: at, lastAttemptAt: at }
      if (this.#available) {
        this.#with.http.log.info(`restored: ${release.version} available (checked ${at})`)
      }
    }
    if (failures) this.#check = { ...this.#check, lastAttemptAt: failures.at, error: failures.error }
  }

  #restoreDownload(): void {
    const plan = this.#stored.download
    if (!plan) return
    const { log } = this.#with.http
    const reason = this.#whyUseless(plan)
    if (reason) {
      log.info(`dropping the saved ${plan.version} installer: ${reason}`)
      this.#persist({ download: null })
      return
    }
    const { currentVersion: fromVersion, install } = this.#with.config
    // It may have been downloaded by another installation on the same data.
    this.#dispatch({ type: 'restore', install: { ...plan, fromVersion, targetAppPath: install.appPath } })
    log.info(`restored: ${plan.version} installer ready at ${plan.artifactPath}`)
  }

  #whyUseless({ channel, version, artifactPath, size }: InstallPlan): string | null {
    const { currentVersion } = this.#with.config
    if (channel !== this.#channel) return `it's for ${channel}`
    if (!isNewerVersion(version, currentVersion)) return `${currentVersion} is installed`
    const file = statSync(artifactPath, { throwIfNoEntry: false })
    return file?.isFile() && file.size === size ? null : 'the file is missing or changed'
  }

  async #sweep(): Promise<void> {
    const { config, http } = this.#with
    const ready = this.#download.status === 'ready' ? this.#download.version : null
    for (const name of await readdir(config.dir).catch(() => [])) {
      if (KEEP_FILES.has(name) || name === ready) continue
      await rm(join(config.dir, name), { recursive: true, force: true }).catch(error =>
        http.log.warn(`couldn't remove ${name}: ${error.message}`),
      )
    }
  }

  // --- Download ---

  async download(): Promise<UpdateSnapshot['download']> {
    await this.restore()
    this.#refuseWhenOff()
    const release = this.#release
    if (!release || this.#available?.version !== release.version) {
      throw new UpdateFailure('unavailable', 'No newer version to download.')
    }
    const isReady = this.#download.status === 'ready' && this.#download.version === release.version
    if (!this.#fetching && !isReady) {
      const stop = new AbortController()
      const done = this.#fetch(release, stop.signal).finally(() => {
        this.#fetching = null
      })
      this.#fetching = { done, stop }
    }
    await this.#fetching?.done
    return this.snapshot().download
  }

  cancelDownload(): void {
    this.#fetching?.stop.abort()
  }

  async discardDownload(): Promise<void> {
    await this.#endDownload()
    this.#changed()
  }

  async #endDownload(): Promise<void> {
    this.cancelDownload()
    await this.#fetching?.done
    if (this.#download.status !== 'ready' && this.#download.status !== 'failed') return
    await this.#removeInstaller(this.#download.version)
    this.#dispatch({ type: 'reset' })
  }

  /** An installer that isn't the one on offer any more goes. */
  async #settleDownload(): Promise<void> {
    const download = this.#download
    if (download.status === 'idle') return
    const offered = this.#available?.version
    const isOfChannel = download.status !== 'ready' || download.install.channel === this.#channel
    if (download.version === offered && isOfChannel) return
    const instead = offered ? ` (${offered} is)` : ''
    this.#with.http.log.info(
      `the ${download.version} installer is no longer the update to offer${instead}: dropping it`,
    )
    await this.#endDownload()
  }

  /** Never fails: how it ended is the state. */
  async #fetch(release: Release, signal: AbortSignal): Promise<void> {
    const { config, http } = this.#with
    const { version, artifact } = release
    const { fileName, url, size } = artifact
    const folder = join(config.dir, version)
    this.#progress = { at: 0, quarter: -1 }
    if (this.#download.status === 'ready') await this.#removeInstaller(this.#download.version)
    if (this.#download.status !== 'idle') this.#dispatch({ type: 'reset' })
    this.#dispatch({ type: 'start', version, totalBytes: size, at: this.#time() })
    this.#changed()
    http.log.info(`downloading ${fileName} (${version}${size === null ? '' : `, ${size} bytes`}) from ${url}`)
    try {
      const problem = await this.#with.mayInstall?.()
      if (problem) throw problem
      if (config.publicKey !== null) requireSignature(config.publicKey, artifact.signature)
      const install = await this.#fetchInto(folder, release, signal)
      // Ready means that it is written down.
      this.#persist({ download: install })
      this.#dispatch({ type: 'verified', install })
      http.log.info(`${version} ready at ${install.artifactPath} (verified: ${provenBy(install, artifact)})`)
      this.#changed()
      this.#emit('ready', install)
    } catch (thrown) {
      await rm(folder, { recursive: true, force: true }).catch(() => {})
      const failure = asFailure(thrown, 'storage')
      if (failure.code === 'cancelled') {
        this.#dispatch({ type: 'cancel' })
        http.log.info(`download of ${version} cancelled`)
        this.#changed()
        return
      }
      const error = toError(failure, new Date(this.#now()))
      this.#dispatch({ type: 'fail', error })
      http.log.error(`download of ${version} failed (${error.code}): ${error.message}`)
      this.#changed()
      this.#emit('error', { phase: 'download', error })
    }
  }

  async #fetchInto(folder: string, release: Release, signal: AbortSignal): Promise<InstallPlan> {
    const { config, http } = this.#with
    const { version, channel, artifact } = release
    const { fileName, kind, platform, arch, signature } = artifact
    const patience = { maxAttempts: config.maxAttempts, retryBaseMs: config.retryBaseMs, signal }
    const got = await withRetry(`download of ${fileName}`, patience, http, () =>
      fetchArtifact(
        {
          artifact,
          folder,
          startTimeoutMs: config.requestTimeoutMs,
          stallMs: config.downloadStallMs,
          maxBytes: config.maxDownloadBytes,
          allowUrl: address => allowedUrl(config, address),
          signal,
          headers: { 'user-agent': userAgent(config, this.#channel) },
          onProgress: (received, total) => this.#onProgress(received, total),
        },
        http,
      ),
    )
    this.#dispatch({ type: 'downloaded', receivedBytes: got.size })
    this.#changed()
    const { product, publicKey, install } = config
    const integrity = verifyIntegrity({ product, version, artifact, publicKey, ...got })
    if (!integrity.checksumVerified) {
      http.log.warn(`the release server publishes no checksum for ${fileName}: relying on HTTPS and the size`)
    }
    if (signature && publicKey === null) {
      http.log.info('the release is signed, but no update key is configured: signature not checked')
    }
    const artifactPath = join(folder, fileName)
    await rename(got.partPath, artifactPath).catch(error => {
      throw new UpdateFailure('storage', `Couldn't keep the installer: ${error.message}`, {
        retryable: false,
      })
    })
    if (signal.aborted) throw cancelled()
    return {
      version,
      fromVersion: config.currentVersion,
      channel,
      kind,
      platform,
      arch,
      artifactPath,
      fileName,
      size: got.size,
      sha256: got.sha256,
      ...integrity,
      signature,
      appId: install.appId,
      productName: install.productName,
      appBundleName: install.appBundleName,
      targetAppPath: install.appPath,
      downloadedAt: this.#time(),
    }
  }

  #onProgress(receivedBytes: number, totalBytes: number | null): void {
    this.#dispatch({ type: 'progress', receivedBytes, totalBytes })
    const quarter = totalBytes ? Math.floor((receivedBytes / totalBytes) * 4) : -1
    if (quarter > this.#progress.quarter) {
      this.#progress.quarter = quarter
      if (quarter > 0 && quarter < 4) this.#with.http.log.info(`download ${quarter * 25}%`)
    }
    const now = this.#now()
    if (now - this.#progress.at < PROGRESS_EVERY_MS && receivedBytes !== totalBytes) return
    this.#progress.at = now
    this.#changed()
  }

  async #removeInstaller(version: string): Promise<void> {
    await rm(join(this.#with.config.dir, version), { recursive: true, force: true }).catch(error =>
      this.#with.http.log.warn(`couldn't remove the ${version} installer: ${error.message}`),
    )
    if (this.#stored.download?.version === version) this.#persist({ download: null })
  }

  // --- Install ---

  /** Once at a time, however often it is asked for. */
  install(): Promise<void> {
    this.#installing ??= this.#install().finally(() => {
      this.#installing = null
    })
    return this.#installing
  }

  async #install(): Promise<void> {
    await this.restore()
    this.#refuseWhenOff()
    const { http, apply, quit } = this.#with
    if (!apply) throw new UpdateFailure('unavailable', 'This run has no installer to apply.')
    const plan = await this.prepareInstall()
    const { version, kind, targetAppPath } = plan
    this.#apply = { status: 'installing', version }
    this.#changed()
    http.log.info(`installing ${version} (${kind}) → ${targetAppPath ?? 'no app to replace'}`)
    let outcome: 'ready' | 'kept'
    try {
      outcome = await apply(plan)
    } catch (thrown) {
      const failure = asFailure(thrown, 'install_failed')
      const error = toError(failure, new Date(this.#now()))
      this.#apply = { status: 'failed', version, error }
      http.log.error(`install of ${version} failed (${error.code}): ${error.message}`)
      this.#changed()
      this.#emit('error', { phase: 'install', error })
      throw failure
    }
    if (outcome === 'kept') {
      http.log.info(`install of ${version} put off: the user keeps working`)
      this.#apply = { status: 'idle' }
      this.#changed()
      return
    }
    http.log.info(`install of ${version} handed to the ${kind} installer; quitting`)
    quit?.()
    // Work that has begun in the meantime can keep the application open. Then the install is given up.
    setTimeout(() => {
      this.#apply = { status: 'idle' }
      this.#changed()
    }, GIVEN_UP_MS).unref()
  }

  #goneBackFrom(version: string): ApplyState {
    const { currentVersion } = this.#with.config
    const message = `${version} didn’t start on this computer, so ${currentVersion} is back.`
    return { status: 'failed', version, error: toError(new UpdateFailure('install_failed', message)) }
  }

  /** Whoever can write to the disk could have changed the installer, and what was written down of it. */
  async prepareInstall(): Promise<InstallPlan> {
    if (this.#download.status !== 'ready') {
      throw new UpdateFailure('unavailable', 'No verified installer to install.')
    }
    const { install: plan } = this.#download
    const { log } = this.#with.http
    try {
      await this.#verifyAgain(plan)
    } catch (thrown) {
      const failure = asFailure(thrown, 'storage')
      const error = toError(failure, new Date(this.#now()))
      await this.#removeInstaller(plan.version)
      this.#dispatch({ type: 'fail', error })
      log.error(`install of ${plan.version} not prepared (${error.code}): ${error.message}`)
      this.#changed()
      this.#emit('error', { phase: 'install', error })
      throw failure
    }
    const target = plan.targetAppPath ?? 'no app to replace (development run)'
    log.info(`install prepared: ${plan.artifactPath} → ${target}`)
    return plan
  }

  async #verifyAgain(plan: InstallPlan): Promise<void> {
    const { artifactPath, version, platform, arch, signature } = plan
    const { product, publicKey } = this.#with.config
    const sha256 = await hashFile(artifactPath).catch(error => {
      const message = `Couldn't read the installer: ${error.message}`
      throw new UpdateFailure('storage', message, { retryable: false })
    })
    if (sha256 !== plan.sha256) {
      const message = 'The installer changed on disk since it was verified.'
      throw new UpdateFailure('checksum_mismatch', message)
    }
    if (publicKey === null) return
    const key = requireSignature(publicKey, signature)
    if (!verifySignature(key, signedPayload(product, version, platform, arch, sha256), signature!)) {
      throw new UpdateFailure('signature_invalid', "The release's signature doesn't match the update key.")
    }
  }

  // --- Common ---

  #refuseWhenOff(): void {
    const { enabled, disabledReason } = this.#with.config
    if (!enabled) throw new UpdateFailure('disabled', `Updates are off: ${disabledReason}`)
  }

  #dispatch(event: DownloadEvent): void {
    const next = nextDownloadState(this.#download, event)
    if (next === this.#download && event.type !== 'progress') {
      this.#with.http.log.warn(`download: ${event.type} ignored while ${this.#download.status}`)
    }
    this.#download = next
  }

  #persist(change: Partial<UpdateStateFile>): void {
    this.#stored = { ...this.#stored, ...change }
    try {
      this.#with.store.write(this.#stored)
    } catch (error) {
      this.#with.http.log.error(`couldn't save the update state: ${(error as Error).message}`)
    }
  }

  #time = () => new Date(this.#now()).toISOString()

  #changed = () => this.#emit('changed', this.snapshot())

  #emit<E extends keyof Events>(event: E, value: Events[E]): void {
    for (const listener of [...this.#listeners[event]]) {
      try {
        listener(value)
      } catch (error) {
        this.#with.http.log.error(`a ${event} listener failed: ${(error as Error).message}`)
      }
    }
  }
}

const provenBy = ({ signatureVerified }: InstallPlan, { sha256, sha512 }: Release['artifact']) =>
  [sha256 && 'sha256', sha512 && 'sha512', signatureVerified && 'signature'].filter(Boolean).join(' + ') ||
  'size only'
