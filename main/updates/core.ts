// What the parts of the updater share: the state that outlasts a
// run, the present channel, and the listeners to changes.

import type { UpdateConfig } from './config'
import { toError, type UpdateFailure } from './failures'
import type { UpdateTransport } from './http'
import type { AvailableUpdate, UpdateChannel, UpdateError, UpdateSnapshot } from './records'
import type { InstallPlan } from './releases'
import { emptyState, type StateStore, type UpdateStateFile } from './state-file'

export interface UpdateEvents {
  changed: UpdateSnapshot
  /** Sent once for each version while the application runs. */
  available: AvailableUpdate
  ready: InstallPlan
  error: { phase: 'check' | 'download' | 'install'; error: UpdateError }
}
type Listeners = { [E in keyof UpdateEvents]: Set<(value: UpdateEvents[E]) => void> }

export class UpdateCore {
  readonly config: UpdateConfig
  readonly http: UpdateTransport
  readonly now: () => number
  readonly #store: StateStore
  readonly #snapshot: () => UpdateSnapshot
  readonly #listeners: Listeners = {
    changed: new Set(),
    available: new Set(),
    ready: new Set(),
    error: new Set(),
  }
  /** What the state file holds. Change it with `persist`. */
  stored: UpdateStateFile = emptyState()
  channel: UpdateChannel

  constructor(
    parts: { config: UpdateConfig; http: UpdateTransport; store: StateStore; now: () => number },
    channel: UpdateChannel,
    snapshot: () => UpdateSnapshot,
  ) {
    this.config = parts.config
    this.http = parts.http
    this.now = parts.now
    this.#store = parts.store
    this.channel = channel
    this.#snapshot = snapshot
  }

  get log() {
    return this.http.log
  }

  currentTime = (): string => new Date(this.now()).toISOString()

  read(): void {
    this.stored = this.#store.read()
  }

  /** Changes the state and writes it. When the disk refuses, it still counts until the application ends. */
  persist(change: Partial<UpdateStateFile>): void {
    this.stored = { ...this.stored, ...change }
    try {
      this.#store.write(this.stored)
    } catch (error) {
      this.log.error(`couldn't save the update state: ${(error as Error).message}`)
    }
  }

  /** Answers a function that removes the listener. */
  on<E extends keyof UpdateEvents>(event: E, listener: (value: UpdateEvents[E]) => void): () => void {
    this.#listeners[event].add(listener)
    return () => void this.#listeners[event].delete(listener)
  }

  announceChange = (): void => this.emit('changed', this.#snapshot())

  emit<E extends keyof UpdateEvents>(event: E, value: UpdateEvents[E]): void {
    for (const listener of [...this.#listeners[event]]) {
      try {
        listener(value)
      } catch (error) {
        this.log.error(`a ${event} listener failed: ${(error as Error).message}`)
      }
    }
  }

  errorOf = (failure: UpdateFailure): UpdateError => toError(failure, new Date(this.now()))
}
