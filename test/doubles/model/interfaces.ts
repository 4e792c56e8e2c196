// The four interfaces in which coding agents talk to language models. Each reads only the last text of a request, and
// answers with the events that the agents need: the text comes in one piece, and the tokens are always as many.

import { randomUUID } from 'node:crypto'
import type { Reply } from './index'

// biome-ignore lint/suspicious/noExplicitAny: what agents send
type Body = any

export interface LanguageModelApi {
  /** What the agent has said last: the user's words, or a tool's result. */
  lastText(body: Body): string
  /** The events of the answer, which are sent one after the other. */
  events(reply: Reply, model: string): object[]
  /** What follows the last event. */
  end?: string
}

/** In tokens. The cached ones are a part of the input. */
const INPUT = 120
const CACHED = 40
const OUTPUT = 16

const newId = (kind: string) => `${kind}_${randomUUID().replaceAll('-', '').slice(0, 24)}`

/** The last text of a message, whose parts may hold others, as results of tools do. */
function lastTextIn(content: Body): string {
  if (typeof content === 'string') return content
  const texts = (content ?? []).map(
    (part: Body) => part.text ?? lastTextIn(part.content ?? part.output ?? []),
  )
  return texts.filter(Boolean).at(-1) || ''
}

/** For Claude Code. */
const anthropicMessages: LanguageModelApi = {
  // Claude Code lets notes of its own follow what the user says, as messages of another role.
  lastText: body => lastTextIn(body.messages?.findLast(({ role }: Body) => role === 'user')?.content),

  events({ text, call }, model) {
    const message = {
      id: newId('msg'),
      type: 'message',
      role: 'assistant',
      model,
      content: [],
      stop_reason: null,
    }
    const usage = {
      input_tokens: INPUT - CACHED,
      cache_creation_input_tokens: 0,
      cache_read_input_tokens: CACHED,
      output_tokens: 1,
    }
    // Each block begins empty, and its content follows.
    const blocks = [
      text && {
        content_block: { type: 'text', text: '' },
        delta: { type: 'text_delta', text },
      },
      call && {
        content_block: { type: 'tool_use', id: newId('toolu'), name: call.tool, input: {} },
        delta: { type: 'input_json_delta', partial_json: JSON.stringify(call.input) },
      },
    ].filter(block => !!block)
    return [
      { type: 'message_start', message: { ...message, usage } },
      ...blocks.flatMap(({ content_block, delta }, index) => [
        { type: 'content_block_start', index, content_block },
        { type: 'content_block_delta', index, delta },
        { type: 'content_block_stop', index },
      ]),
      {
        type: 'message_delta',
        delta: { stop_reason: call ? 'tool_use' : 'end_turn', stop_sequence: null },
        usage: { output_tokens: OUTPUT },
      },
      { type: 'message_stop' },
    ]
  },
}

/** For Codex. */
const openAiResponses: LanguageModelApi = {
  lastText(body) {
    const lastItem = body.input?.at(-1)
    return lastTextIn(lastItem?.content ?? lastItem?.output)
  },

  events({ text, call }) {
    const id = newId('resp')
    const items = [
      text && {
        type: 'message',
        id: newId('msg'),
        role: 'assistant',
        content: [{ type: 'output_text', text }],
      },
      call && {
        type: 'function_call',
        id: newId('fc'),
        call_id: newId('call'),
        name: call.tool,
        namespace: call.namespace,
        arguments: JSON.stringify(call.input),
      },
    ].filter(item => !!item)
    const usage = {
      input_tokens: INPUT,
      input_tokens_details: { cached_tokens: CACHED },
      output_tokens: OUTPUT,
      output_tokens_details: { reasoning_tokens: 0 },
      total_tokens: INPUT + OUTPUT,
    }
    return [
      { type: 'response.created', response: { id } },
      ...items.map((item, output_index) => ({ type: 'response.output_item.done', output_index, item })),
      { type: 'response.completed', response: { id, usage } },
    ]
  },
}

/** For OpenCode, and whatever else speaks to models of any maker. */
const openAiChat: LanguageModelApi = {
  lastText: body => lastTextIn(body.messages?.at(-1)?.content),

  events({ text, call }, model) {
    const chunk = (delta: object, finish_reason: string | null = null) => ({
      id: 'chatcmpl-1',
      object: 'chat.completion.chunk',
      created: 1,
      model,
      choices: [{ index: 0, delta, finish_reason }],
    })
    const toolCall = call && {
      index: 0,
      id: newId('call'),
      type: 'function',
      function: { name: call.tool, arguments: JSON.stringify(call.input) },
    }
    const usage = {
      prompt_tokens: INPUT,
      completion_tokens: OUTPUT,
      total_tokens: INPUT + OUTPUT,
      prompt_tokens_details: { cached_tokens: CACHED },
    }
    return [
      chunk({ role: 'assistant', content: text ?? '' }),
      ...(toolCall ? [chunk({ tool_calls: [toolCall] })] : []),
      { ...chunk({}, call ? 'tool_calls' : 'stop'), usage },
    ]
  },

  end: 'data: [DONE]\n\n',
}

/** For Gemini CLI. */
const geminiContent: LanguageModelApi = {
  lastText: body => lastTextIn(body.contents?.at(-1)?.parts),

  events({ text, call }, model) {
    const parts = [
      ...(text ? [{ text }] : []),
      ...(call ? [{ functionCall: { name: call.tool, args: call.input } }] : []),
    ]
    const usageMetadata = {
      promptTokenCount: INPUT,
      cachedContentTokenCount: CACHED,
      candidatesTokenCount: OUTPUT,
      totalTokenCount: INPUT + OUTPUT,
    }
    return [
      {
        candidates: [{ index: 0, content: { role: 'model', parts }, finishReason: 'STOP' }],
        usageMetadata,
        modelVersion: model,
      },
    ]
  },
}

const APIS: { path: RegExp; api: LanguageModelApi }[] = [
  { path: /^\/v1\/messages(\?|$)/, api: anthropicMessages },
  { path: /^\/v1\/responses$/, api: openAiResponses },
  { path: /^\/v1\/chat\/completions$/, api: openAiChat },
  { path: /:streamGenerateContent/, api: geminiContent },
]

/** Undefined: no language model answers there. */
export const apiAt = (path: string): LanguageModelApi | undefined =>
  APIS.find(each => each.path.test(path))?.api
