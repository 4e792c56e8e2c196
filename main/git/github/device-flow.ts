// Signing in to GitHub by a short code: the user types it on GitHub's own page, and GitHub then gives out a token.

import { setTimeout as wait } from 'node:timers/promises'
import { z } from 'zod'
import { config } from '../../core/config'
import { within } from '../../core/time-limit'
import { GITHUB_HOST } from '../checkout-types'
import { GitHubError, unreachable } from './github-error'

/** Added to the pause between two questions whenever GitHub asks to slow down. */
const SLOW_DOWN_MS = 5000
const REFRESH_TIMEOUT_MS = 15_000

/** A sign-in that waits for the user. */
export interface DeviceAuthorization {
  deviceCode: string
  userCode: string
  verificationUri: string
  expiresInSec: number
  intervalSec: number
}

export interface IssuedToken {
  accessToken: string
  tokenType?: string
  scope?: string
  refreshToken?: string
  expiresInSec?: number
  refreshTokenExpiresInSec?: number
}

/** GitHub refuses the refresh token itself: no later try can work. */
export class RefreshRejected extends Error {}

const UNKNOWN_APP = 'GitHub doesn’t know this client ID. Compare it with the one on your OAuth app’s page.'

/** The fields of GitHub's answer. Failures are in `error`. */
type Answer = Record<string, unknown>

const text = z.string().min(1).optional().catch(undefined)
const seconds = z.number().positive().optional().catch(undefined)

const Device = z.object({
  device_code: z.string().min(1),
  user_code: z.string().min(1),
  verification_uri: z.string().catch(`https://${GITHUB_HOST}/login/device`),
  expires_in: z.number().catch(900),
  interval: z.number().catch(5),
})

const Token = z.object({
  access_token: z.string().min(1),
  token_type: text,
  scope: text,
  refresh_token: text,
  expires_in: seconds,
  refresh_token_expires_in: seconds,
})

export async function requestDeviceCode(clientId: string, scope: string): Promise<DeviceAuthorization> {
  const answer = await postForm('/device/code', { client_id: clientId, scope })
  const device = Device.safeParse(answer).data
  if (answer.error === 'Not Found') throw new GitHubError('github_refused', UNKNOWN_APP)
  if (!device) throw refusal(answer, 'Não foi possível iniciar a autorização do GitHub.')
  return {
    deviceCode: device.device_code,
    userCode: device.user_code,
    verificationUri: device.verification_uri,
    expiresInSec: device.expires_in,
    intervalSec: device.interval,
  }
}

/** How long GitHub may be out of reach, while the user types the code, before that counts as a failure. */
const SILENCE_MS = 60_000

/** Asks GitHub again and again until the user has typed the code there, and gives the token. */
export async function pollForToken(
  clientId: string,
  device: DeviceAuthorization,
  signal: AbortSignal,
): Promise<IssuedToken> {
  const expiresAt = Date.now() + device.expiresInSec * 1000
  let pauseMs = Math.max(device.intervalSec, 1) * 1000
  let lastAnswerAt = Date.now()
  while (Date.now() < expiresAt) {
    await wait(pauseMs, undefined, { signal }).catch(() => {
      throw new GitHubError('canceled', 'Autorização cancelada.')
    })
    const answer = await postForm('/oauth/access_token', {
      client_id: clientId,
      device_code: device.deviceCode,
      grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
    }).catch(error => {
      if (Date.now() - lastAnswerAt > SILENCE_MS) throw error
      return null
    })
    if (!answer) continue

    lastAnswerAt = Date.now()
    const token = tokenOf(answer)
    if (token) return token
    if (answer.error === 'slow_down') {
      pauseMs += SLOW_DOWN_MS
    } else if (answer.error === 'expired_token') {
      throw new GitHubError('expired', 'O código expirou. Tente conectar novamente.')
    } else if (answer.error === 'access_denied') {
      throw new GitHubError('denied', 'Autorização negada no GitHub.')
    } else if (answer.error !== 'authorization_pending') {
      throw refusal(answer, 'Falha na autorização do GitHub.')
    }
  }
  throw new GitHubError('expired', 'Tempo esgotado aguardando a autorização.')
}

export async function refreshAccessToken(clientId: string, refreshToken: string): Promise<IssuedToken> {
  const request = { client_id: clientId, grant_type: 'refresh_token', refresh_token: refreshToken }
  const answer = await postForm('/oauth/access_token', request, within(REFRESH_TIMEOUT_MS))
  const token = tokenOf(answer)
  if (token) return token
  const refused = refusal(answer, 'GitHub didn’t renew the token.')
  throw answer.error === 'bad_refresh_token' ? new RefreshRejected(refused.message) : refused
}

/** Sends a form. GitHub's answer is given whatever its status, since it says itself what went wrong. */
async function postForm(path: string, form: Record<string, string>, signal?: AbortSignal): Promise<Answer> {
  let response: Response
  try {
    response = await fetch(config().githubLoginUrl + path, {
      method: 'POST',
      headers: { accept: 'application/json' },
      body: new URLSearchParams(form),
      signal,
    })
  } catch {
    throw unreachable()
  }
  const answer: unknown = await response.json().catch(() => null)
  if (answer && typeof answer === 'object') return answer as Answer
  // No JSON: a page with an error, or one of a network in between.
  throw response.ok ? unreachable() : new GitHubError('unavailable', `GitHub answered ${response.status}.`)
}

function tokenOf(answer: Answer): IssuedToken | null {
  const token = Token.safeParse(answer).data
  if (!token) return null
  return {
    accessToken: token.access_token,
    tokenType: token.token_type,
    scope: token.scope,
    refreshToken: token.refresh_token,
    expiresInSec: token.expires_in,
    refreshTokenExpiresInSec: token.refresh_token_expires_in,
  }
}

/** GitHub's own reason, else the sentence `otherwise`. */
const refusal = ({ error_description: description, error }: Answer, otherwise: string) =>
  new GitHubError('github_refused', String(description || error || otherwise))
