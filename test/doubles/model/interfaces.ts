// The interfaces of the language models that coding agents talk to, as far as those read them.

import { randomUUID } from 'node:crypto'
import type { Reply } from './index'

// biome-ignore lint/suspicious/noExplicitAny: what agents send
type Body = any

export interface Interface {
  lastText(body: Body): string
  /** The answer's server-sent events. */
  events(reply: Reply, model: string): object[]
  /** What follows the last event. */
  end?: string
}

const INPUT = 120
const CACHED = 40
const OUTPUT = 16

const newId = (kind: string) => `${kind}_${randomUUID().replaceAll('-', '').slice(0, 24)}`

const textOf = (content: Body): string =>
  typeof content === 'string'
    ? content
    : (content ?? [])
        .map((part: Body) => part.text ?? textOf(part.content ?? part.output ?? []))
        .filter(Boolean)
        .at(-1) || ''

const anthropic: Interface = {
  // Claude Code lets notes of its own follow what the user says.
  lastText: body => textOf(body.messages?.findLast(({ role }: Body) => role === 'user')?.content),
  events({ text, call }, model) {
    const usage = {
      input_tokens: INPUT - CACHED,
      cache_creation_input_tokens: 0,
      cache_read_input_tokens: CACHED,
    }
    const message = {
      id: newId('msg'),
      type: 'message',
      role: 'assistant',
      model,
      content: [],
      stop_reason: null,
    }
    const blocks = [
      text && [
        { type: 'text', text: '' },
        { type: 'text_delta', text },
      ],
      call && [
        { type: 'tool_use', id: newId('toolu'), name: call.tool, input: {} },
        { type: 'input_json_delta', partial_json: JSON.stringify(call.input) },
      ],
    ].filter(block => !!block)
    return [
      { type: 'message_start', message: { ...message, usage: { ...usage, output_tokens: 1 } } },
      ...blocks.flatMap(([content_block, delta], index) => [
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

const responses: Interface = {
  lastText: body => textOf(body.input?.at(-1)?.content ?? body.input?.at(-1)?.output),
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

const chat: Interface = {
  lastText: body => textOf(body.messages?.at(-1)?.content),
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
    return [
      chunk({ role: 'assistant', content: text ?? '' }),
      ...(toolCall ? [chunk({ tool_calls: [toolCall] })] : []),
      {
        ...chunk({}, call ? 'tool_calls' : 'stop'),
        usage: {
          prompt_tokens: INPUT,
          completion_tokens: OUTPUT,
          total_tokens: INPUT + OUTPUT,
          prompt_tokens_details: { cached_tokens: CACHED },
        },
      },
    ]
  },
  end: 'data: [DONE]\n\n',
}

const gemini: Interface = {
  lastText: body => textOf(body.contents?.at(-1)?.parts),
  events({ text, call }, model) {
    const parts = [
      ...(text ? [{ text }] : []),
      ...(call ? [{ functionCall: { name: call.tool, args: call.input } }] : []),
    ]
    return [
      {
        candidates: [{ index: 0, content: { role: 'model', parts }, finishReason: 'STOP' }],
        usageMetadata: {
          promptTokenCount: INPUT,
          cachedContentTokenCount: CACHED,
          candidatesTokenCount: OUTPUT,
          totalTokenCount: INPUT + OUTPUT,
        },
        modelVersion: model,
      },
    ]
  },
}

const INTERFACES: [RegExp, Interface][] = [
  [/^\/v1\/messages(\?|$)/, anthropic],
  [/^\/v1\/responses$/, responses],
  [/^\/v1\/chat\/completions$/, chat],
  [/:streamGenerateContent/, gemini],
]

export const interfaceOf = (path: string): Interface | undefined =>
  INTERFACES.find(([pattern]) => pattern.test(path))?.[1]
