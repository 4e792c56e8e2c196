// The installer on the disk: fetched when somebody asks, kept while it is the one on offer, and verified anew before it is
// used.

import { statSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { move } from '../../../common/node/move.mjs'
import { allowedUrl, userAgent } from '../config'
import type { UpdateCore } from '../core'
import { asFailure, cancelled, UpdateFailure } from '../failures'
import { withRetry } from '../http'
import type { InstallPlan, Release } from '../releases'
import { isNewerVersion } from '../versions'
import { fetchArtifact } from './fetch'
import { type DownloadEvent, type DownloadProgress, nextDownloadState } from './state'
import { hashFile, proveSigned, requireSignature, verifyIntegrity } from './verify'

const PROGRESS_EVERY_MS = 250
const KEEP_FILES = new Set(['state.json', 'state.json.corrupt'])

export class Downloads {
  readonly #core: UpdateCore
  readonly #mayInstall?: () => Promise<UpdateFailure | null>
  state: DownloadProgress = { status: 'idle' }
  #fetching: { done: Promise<void>; stop: AbortController } | null = null
  #progress = { at: 0, quarter: -1 }

  /** `mayInstall`: why this installation can't be replaced, before anything is downloaded for it. */
  constructor(core: UpdateCore, mayInstall?: () => Promise<UpdateFailure | null>) {
    this.#core = core
    this.#mayInstall = mayInstall
  }

  /** An installer that an earlier run has verified. */
  restore(): void {
    const plan = this.#core.stored.download
    if (!plan) return
    const { log } = this.#core
    const reason = this.#whyUseless(plan)
    if (reason) {
      log.info(`dropping the saved ${plan.version} installer: ${reason}`)
      this.#core.persist({ download: null })
      return
    }
    const { currentVersion: fromVersion, install } = this.#core.config
    // The installer may have been downloaded by another installation on the same data.
    this.#dispatch({ type: 'restore', install: { ...plan, fromVersion, targetAppPath: install.appPath } })
    log.info(`restored: ${plan.version} installer ready at ${plan.artifactPath}`)
  }

  #whyUseless({ channel, version, artifactPath, size }: InstallPlan): string | null {
    const { currentVersion } = this.#core.config
    if (channel !== this.#core.channel) return `it's for ${channel}`
    if (!isNewerVersion(version, currentVersion)) return `${currentVersion} is installed`
    const file = statSync(artifactPath, { throwIfNoEntry: false })
    return file?.isFile() && file.size === size ? null : 'the file is missing or changed'
  }

  /** What nobody refers to any more. */
  async sweep(): Promise<void> {
    const { config, log } = this.#core
    const ready = this.state.status === 'ready' ? this.state.version : null
    for (const name of await readdir(config.dir).catch(() => [])) {
      if (KEEP_FILES.has(name) || name === ready) continue
      await rm(join(config.dir, name), { recursive: true, force: true }).catch(error =>
        log.warn(`couldn't remove ${name}: ${error.message}`),
      )
    }
  }

  /** Joins a download that is under way. */
  async fetch(release: Release): Promise<void> {
    const isReady = this.state.status === 'ready' && this.state.version === release.version
    if (!this.#fetching && !isReady) {
      const stop = new AbortController()
      const done = this.#run(release, stop.signal).finally(() => {
        this.#fetching = null
      })
      this.#fetching = { done, stop }
    }
    await this.#fetching?.done
  }

  cancel(): void {
    this.#fetching?.stop.abort()
  }

  /** Leaves nothing of it. */
  async end(): Promise<void> {
    this.cancel()
    await this.#fetching?.done
    if (this.state.status !== 'ready' && this.state.status !== 'failed') return
    await this.#remove(this.state.version)
    this.#dispatch({ type: 'reset' })
  }

  /** An installer that isn't the one on offer any more goes. */
  async settle(offered?: string): Promise<void> {
    const download = this.state
    if (download.status === 'idle') return
    const isOfChannel = download.status !== 'ready' || download.install.channel === this.#core.channel
    if (download.version === offered && isOfChannel) return
    const instead = offered ? ` (${offered} is)` : ''
    this.#core.log.info(
      `the ${download.version} installer is no longer the update to offer${instead}: dropping it`,
    )
    await this.end()
  }

  /** Never fails: how it ended is the state. */
  async #run(release: Release, signal: AbortSignal): Promise<void> {
    const { config, log } = this.#core
    const { version, artifact } = release
    const { fileName, url, size } = artifact
    const folder = join(config.dir, version)
    this.#progress = { at: 0, quarter: -1 }
    if (this.state.status === 'ready') await this.#remove(this.state.version)
    if (this.state.status !== 'idle') this.#dispatch({ type: 'reset' })
    this.#dispatch({ type: 'start', version, totalBytes: size, at: this.#core.time() })
    this.#core.changed()
    try {
      const problem = await this.#mayInstall?.()
      if (problem) throw problem
      if (config.publicKey !== null) requireSignature(config.publicKey, artifact.signature)
      log.info(`downloading ${fileName} (${version}${size === null ? '' : `, ${size} bytes`}) from ${url}`)
      const install = await this.#fetchInto(folder, release, signal)
      // Ready means that it is written down.
      this.#core.persist({ download: install })
      this.#dispatch({ type: 'verified', install })
      log.info(`${version} ready at ${install.artifactPath} (verified: ${provenBy(install, artifact)})`)
      this.#core.changed()
      this.#core.emit('ready', install)
    } catch (thrown) {
      await rm(folder, { recursive: true, force: true }).catch(() => {})
      const failure = asFailure(thrown, 'storage')
      if (failure.code === 'cancelled') {
        this.#dispatch({ type: 'cancel' })
        log.info(`download of ${version} cancelled`)
        this.#core.changed()
        return
      }
      const error = this.#core.errorOf(failure)
      this.#dispatch({ type: 'fail', error })
      log.error(`download of ${version} failed (${error.code}): ${error.message}`)
      this.#core.changed()
      this.#core.emit('error', { phase: 'download', error })
    }
  }

  async #fetchInto(folder: string, release: Release, signal: AbortSignal): Promise<InstallPlan> {
    const { config, http, log } = this.#core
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
          headers: { 'user-agent': userAgent(config, this.#core.channel) },
          onProgress: (received, total) => this.#onProgress(received, total),
        },
        http,
      ),
    )
    this.#dispatch({ type: 'downloaded', receivedBytes: got.size })
    this.#core.changed()
    const { product, publicKey, install } = config
    const integrity = verifyIntegrity({ product, version, artifact, publicKey, ...got })
    if (!integrity.checksumVerified) {
      log.warn(`the release server publishes no checksum for ${fileName}: relying on HTTPS and the size`)
    }
    if (signature && publicKey === null) {
      log.info('the release is signed, but no update key is configured: signature not checked')
    }
    const artifactPath = join(folder, fileName)
    await move(got.partPath, artifactPath).catch(error => {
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
      downloadedAt: this.#core.time(),
    }
  }

  #onProgress(receivedBytes: number, totalBytes: number | null): void {
    this.#dispatch({ type: 'progress', receivedBytes, totalBytes })
    const quarter = totalBytes ? Math.floor((receivedBytes / totalBytes) * 4) : -1
    if (quarter > this.#progress.quarter) {
      this.#progress.quarter = quarter
      if (quarter > 0 && quarter < 4) this.#core.log.info(`download ${quarter * 25}%`)
    }
    const now = this.#core.now()
    if (now - this.#progress.at < PROGRESS_EVERY_MS && receivedBytes !== totalBytes) return
    this.#progress.at = now
    this.#core.changed()
  }

  async #remove(version: string): Promise<void> {
    await rm(join(this.#core.config.dir, version), { recursive: true, force: true }).catch(error =>
      this.#core.log.warn(`couldn't remove the ${version} installer: ${error.message}`),
    )
    if (this.#core.stored.download?.version === version) this.#core.persist({ download: null })
  }

  /** Whoever can write to the disk could have changed the installer, and what was written down of it. */
  async prepare(): Promise<InstallPlan> {
    if (this.state.status !== 'ready') {
      throw new UpdateFailure('unavailable', 'No verified installer to install.')
    }
    const { install: plan } = this.state
    const { log } = this.#core
    try {
      await this.#verifyAgain(plan)
    } catch (thrown) {
      const failure = asFailure(thrown, 'storage')
      const error = this.#core.errorOf(failure)
      await this.#remove(plan.version)
      this.#dispatch({ type: 'fail', error })
      log.error(`install of ${plan.version} not prepared (${error.code}): ${error.message}`)
      this.#core.changed()
      this.#core.emit('error', { phase: 'install', error })
      throw failure
    }
    const target = plan.targetAppPath ?? 'no app to replace (development run)'
    log.info(`install prepared: ${plan.artifactPath} → ${target}`)
    return plan
  }

  async #verifyAgain(plan: InstallPlan): Promise<void> {
    const { product, publicKey } = this.#core.config
    const sha256 = await hashFile(plan.artifactPath).catch(error => {
      const message = `Couldn't read the installer: ${error.message}`
      throw new UpdateFailure('storage', message, { retryable: false })
    })
    if (sha256 !== plan.sha256) {
      const message = 'The installer changed on disk since it was verified.'
      throw new UpdateFailure('checksum_mismatch', message)
    }
    if (publicKey !== null) proveSigned(publicKey, product, plan)
  }

  #dispatch(event: DownloadEvent): void {
    const next = nextDownloadState(this.state, event)
    if (next === this.state && event.type !== 'progress') {
      this.#core.log.warn(`download: ${event.type} ignored while ${this.state.status}`)
    }
    this.state = next
  }
}

const provenBy = ({ signatureVerified }: InstallPlan, { sha256, sha512 }: Release['artifact']) =>
  [sha256 && 'sha256', sha512 && 'sha512', signatureVerified && 'signature'].filter(Boolean).join(' + ') ||
  'size only'
