// Functions that other areas provide for this one. Those areas import this one, so it can't import them: they hand the functions in
// when the application starts.

import type { ModelProvider, SlackChannel } from '../../common/connections'
import type { ToolsHere } from '../../common/who-can'
import type { Env } from '../core/platform'
import { fail, type Result } from '../core/result'

export interface LaterAreas {
  /** Runs one turn of an agent, without tools and without a session, to test that its account and its model work. */
  testTurn(agent: 'gemini' | 'opencode', turn: TestTurn): Promise<TestTurnResult>
  /** The state of each tool on this computer, by its id. */
  toolsHere(env: Env): Promise<ToolsHere>
  /** To call when a test of the tool has passed, or when somebody has signed in to it: its usage limit is forgotten then. */
  worksAgain(toolId: string): void
  /** The provider on whose models OpenCode runs first, and whether another one takes over when it can't. */
  providerPlan(): { primary: ModelProvider; fallback: boolean }
  /** The server and the model that a turn on Ollama would use. */
  ollamaTarget(): Promise<Result<{ url: string; model: string; local: boolean }>>
  /** The provider and the model that OpenCode runs on. `platformModel` is the one that it would use on the Plovin Platform. */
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
  /** Gets every text and every tool call of the agent as a line. */
  onLine(text: string): void
}

export interface TestTurnResult {
  text: string
  error: string | null
  /** The model's name as people are shown it: "Gemini · …". */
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
