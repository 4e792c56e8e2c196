// What other areas do for this one. They are built on it, so they hand it in when the application starts.

import type { ModelProvider, SlackChannel } from '../../common/connections'
import type { ToolsHere } from '../../common/who-can'
import type { Env } from '../core/platform'
import { fail, type Result } from '../core/result'

export interface LaterAreas {
  /** One turn of an agent, without tools and without a session: the test that its account and its model work. */
  testTurn(agent: 'gemini' | 'opencode', turn: TestTurn): Promise<TestTurnResult>
  /** How the tools stand on this computer, by their ids. */
  toolsHere(env: Env): Promise<ToolsHere>
  /** A test of the tool has passed, or somebody has just signed in to it: what was said of its limit is over. */
  worksAgain(toolId: string): void
  /** Where OpenCode's turns run: the first provider is tried first. */
  providerPlan(): { primary: ModelProvider; fallback: boolean }
  /** What a turn on Ollama would use. */
  ollamaTarget(): Promise<Result<{ url: string; model: string; local: boolean }>>
  /** What OpenCode runs on, when this is the model of the Plovin Platform. */
  opencodeRunsOn(platformModel: string | null): Promise<OpencodeModel>
  slackChannels(signal: AbortSignal): Promise<Result<SlackChannel[]>>
  /** Posts to the chosen channel, and answers its name with a "#". */
  slackSendTest(signal: AbortSignal): Promise<Result<{ channel: string }>>
}

export interface TestTurn {
  cwd: string
  prompt: string
  env: Env
  signal: AbortSignal
  timeoutMs: number
  /** Every text and every tool call, as a line. */
  onLine(text: string): void
}

export interface TestTurnResult {
  text: string
  error: string | null
  /** As a run shows it: "Gemini · …". */
  model: string | null
  usage?: { inputTokens: number; outputTokens: number; cacheReadTokens: number } | null
}

export interface OpencodeModel {
  provider: ModelProvider
  model: string | null
}

const STARTING = 'Plovin is still starting. Try again in a moment.'

const notYet = async () => fail('not_available', STARTING)

const areas: LaterAreas = {
  testTurn: async () => ({ text: '', error: STARTING, model: null }),
  toolsHere: async () => new Map(),
  worksAgain: () => {},
  providerPlan: () => ({ primary: 'plovin_platform', fallback: false }),
  ollamaTarget: notYet,
  opencodeRunsOn: async model => ({ provider: 'plovin_platform', model }),
  slackChannels: notYet,
  slackSendTest: notYet,
}

export const provideLaterAreas = (parts: Partial<LaterAreas>): void => void Object.assign(areas, parts)

export const laterAreas = (): Readonly<LaterAreas> => areas
