// Downloads the installer of an update when the user asks for it, and keeps it as long as that update is on offer. It
// is verified after the download, and again before it is installed.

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
import { hashFile, requireSignature, verifyIntegrity, verifySignature } from './verify'

const PROGRESS_EVERY_MS = 250
/** These files lie beside the folders with installers. */
const KEEP_FILES = new Set(['state.json', 'state.json.corrupt'])

export class Downloads {
  readonly #core: UpdateCore
  readonly #whyNotInstallable?: () => Promise<UpdateFailure | null>
  state: DownloadProgress = { status: 'idle' }
  #runningDownload: { done: Promise<void>; stop: AbortController } | null = null
  /** When the screens last got the progress, and how many quarters the log has. */
  #reported = { at: 0, quarter: -1 }

  /**
   * `whyNotInstallable` answers why this installation can't be updated, so that nothing is downloaded in vain. Null: it can.
   */
  constructor(core: UpdateCore, whyNotInstallable?: () => Promise<UpdateFailure | null>) {
    this.#core = core
    this.#whyNotInstallable = whyNotInstallable
  }

  /** Offers the installer that the last run of the application has left, if it still can be used. */
  restore(): void {
    const plan = this.#core.stored.download
    if (!plan) return
    const { log } = this.#core
    const reason = this.#whyUnusable(plan)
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

  /** Null: the saved installer can be used. */
  #whyUnusable({ channel, version, artifactPath, size }: InstallPlan): string | null {
    const { currentVersion } = this.#core.config
    if (channel !== this.#core.channel) return `it's for ${channel}`
    if (!isNewerVersion(version, currentVersion)) return `${currentVersion} is installed`
    const file = statSync(artifactPath, { throwIfNoEntry: false })
    return file?.isFile() && file.size === size ? null : 'the file is missing or changed'
  }

  /** Removes all but the installer that is ready, such as downloads that were interrupted. */
  async sweep(): Promise<void> {
    const { config, log } = this.#core
    const readyVersion = this.state.status === 'ready' ? this.state.version : null
    for (const name of await readdir(config.dir).catch(() => [])) {
      if (KEEP_FILES.has(name) || name === readyVersion) continue
      await rm(join(config.dir, name), { recursive: true, force: true }).catch(error =>
        log.warn(`couldn't remove ${name}: ${error.message}`),
      )
    }
  }

  /** Downloads the installer of a release. When a download is under way already, this only waits for it. */
  async fetch(release: Release): Promise<void> {
    const isReady = this.state.status === 'ready' && this.state.version === release.version
    if (!this.#runningDownload && !isReady) {
      const stop = new AbortController()
      const done = this.#download(release, stop.signal).finally(() => {
        this.#runningDownload = null
      })
      this.#runningDownload = { done, stop }
    }
    await this.#runningDownload?.done
  }

  cancel(): void {
    this.#runningDownload?.stop.abort()
  }

  /** Cancels the download, and removes the installer if there is one. */
  async discard(): Promise<void> {
    this.cancel()
    await this.#runningDownload?.done
    if (this.state.status !== 'ready' && this.state.status !== 'failed') return
    await this.#remove(this.state.version)
    this.#dispatch({ type: 'reset' })
  }

  /**
   * Discards the download, unless it is of this version, which is on offer now. Without one, nothing is on offer. An installer that is
   * ready goes also when it is of another channel.
   */
  async keepOnly(offeredVersion?: string): Promise<void> {
    const download = this.state
    if (download.status === 'idle') return
    const isOfOtherChannel = download.status === 'ready' && download.install.channel !== this.#core.channel
    if (download.version === offeredVersion && !isOfOtherChannel) return

    const instead = offeredVersion ? ` (${offeredVersion} is)` : ''
    this.#core.log.info(
      `the ${download.version} installer is no longer the update to offer${instead}: dropping it`,
    )
    await this.discard()
  }

  /** Downloads and verifies an installer. Never throws: `state` says how it has ended. */
  async #download(release: Release, signal: AbortSignal): Promise<void> {
    const { config, log } = this.#core
    const { version, artifact } = release
    const { fileName, url, size } = artifact
    const folder = join(config.dir, version)
    this.#reported = { at: 0, quarter: -1 }
    if (this.state.status === 'ready') await this.#remove(this.state.version)
    if (this.state.status !== 'idle') this.#dispatch({ type: 'reset' })
    this.#dispatch({ type: 'start', version, totalBytes: size, at: this.#core.currentTime() })
    this.#core.announceChange()

    try {
      const problem = await this.#whyNotInstallable?.()
      if (problem) throw problem
      if (config.publicKey !== null) requireSignature(config.publicKey, artifact.signature)
      const facts = size === null ? version : `${version}, ${size} bytes`
      log.info(`downloading ${fileName} (${facts}) from ${url}`)
      const install = await this.#fetchInto(folder, release, signal)
      // Stored first: what the screens show as ready must outlast a restart.
      this.#core.persist({ download: install })
      this.#dispatch({ type: 'verified', install })
      log.info(`${version} ready at ${install.artifactPath} (verified: ${verifiedBy(install, artifact)})`)
      this.#core.announceChange()
      this.#core.emit('ready', install)
    } catch (thrown) {
      await rm(folder, { recursive: true, force: true }).catch(() => {})
      const failure = asFailure(thrown, 'storage')
      if (failure.code === 'cancelled') {
        this.#dispatch({ type: 'cancel' })
        log.info(`download of ${version} cancelled`)
        this.#core.announceChange()
        return
      }
      const error = this.#core.errorOf(failure)
      this.#dispatch({ type: 'fail', error })
      log.error(`download of ${version} failed (${error.code}): ${error.message}`)
      this.#core.announceChange()
      this.#core.emit('error', { phase: 'download', error })
    }
  }

  /** Downloads an installer into a folder and verifies it. Failed downloads are tried again. */
  async #fetchInto(folder: string, release: Release, signal: AbortSignal): Promise<InstallPlan> {
    const { config, http, log } = this.#core
    const { version, channel, artifact } = release
    const { fileName, kind, platform, arch, signature } = artifact
    const limits = { maxAttempts: config.maxAttempts, retryBaseMs: config.retryBaseMs, signal }
    const fetched = await withRetry(`download of ${fileName}`, limits, http, () =>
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
    this.#dispatch({ type: 'downloaded', receivedBytes: fetched.size })
    this.#core.announceChange()

    const { product, publicKey, install } = config
    const integrity = verifyIntegrity({ product, version, artifact, publicKey, ...fetched })
    if (!integrity.checksumVerified) {
      log.warn(`the release server publishes no checksum for ${fileName}: relying on HTTPS and the size`)
    }
    if (signature && publicKey === null) {
      log.info('the release is signed, but no update key is configured: signature not checked')
    }

    const artifactPath = join(folder, fileName)
    await move(fetched.partPath, artifactPath).catch(error => {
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
      size: fetched.size,
      sha256: fetched.sha256,
      ...integrity,
      signature,
      appId: install.appId,
      productName: install.productName,
      appBundleName: install.appBundleName,
      targetAppPath: install.appPath,
      downloadedAt: this.#core.currentTime(),
    }
  }

  /** Tells the log of each quarter, and the screens a few times a second. */
  #onProgress(receivedBytes: number, totalBytes: number | null): void {
    this.#dispatch({ type: 'progress', receivedBytes, totalBytes })
    const quarter = totalBytes ? Math.floor((receivedBytes / totalBytes) * 4) : -1
    if (quarter > this.#reported.quarter) {
      this.#reported.quarter = quarter
      if (quarter > 0 && quarter < 4) this.#core.log.info(`download ${quarter * 25}%`)
    }
    const now = this.#core.now()
    if (now - this.#reported.at < PROGRESS_EVERY_MS && receivedBytes !== totalBytes) return
    this.#reported.at = now
    this.#core.announceChange()
  }

  async #remove(version: string): Promise<void> {
    await rm(join(this.#core.config.dir, version), { recursive: true, force: true }).catch(error =>
      this.#core.log.warn(`couldn't remove the ${version} installer: ${error.message}`),
    )
    if (this.#core.stored.download?.version === version) this.#core.persist({ download: null })
  }

  /** The verified installer. It is verified again, since others may be able to write to the disk. */
  async prepareInstall(): Promise<InstallPlan> {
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
      this.#core.announceChange()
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
    if (publicKey !== null) verifySignature(publicKey, product, plan)
  }

  /** Changes `state` by an event. */
  #dispatch(event: DownloadEvent): void {
    const next = nextDownloadState(this.state, event)
    if (next === this.state && event.type !== 'progress') {
      this.#core.log.warn(`download: ${event.type} ignored while ${this.state.status}`)
    }
    this.state = next
  }
}

/** What has verified the installer, for the log: "sha256 + signature". */
const verifiedBy = ({ signatureVerified }: InstallPlan, { sha256, sha512 }: Release['artifact']) =>
  [sha256 && 'sha256', sha512 && 'sha512', signatureVerified && 'signature'].filter(Boolean).join(' + ') ||
  'size only'
