/*
 * Pins which input field a tool's summary shows: `file_path` wins over `pattern`, a command gives
 * its first non-empty line, and `/home/ana/tidewatch.md` stays whole because no slash follows the
 * checkout's name.
 */
import { expect, test } from 'vitest'
import { toolBlock } from './turn-text'

test.each([
  ['Edit', { file_path: '/home/ana/tide/src/app.ts', pattern: 'x' }, 'Edit src/app.ts'],
  ['Read', { file_path: '/home/ana/tidewatch.md' }, 'Read /home/ana/tidewatch.md'],
  ['Bash', { command: '\n npm test\nnpm run lint' }, 'Bash npm test'],
  ['WebSearch', { query: 'tides' }, 'WebSearch “tides”'],
  ['WebFetch', { url: 'https://tides.example' }, 'WebFetch https://tides.example'],
  ['mcp__figma__get_metadata', { nodeId: '1:2' }, 'mcp__figma__get_metadata'],
])('a call of %s with %j is told as “%s”', (name, input, summary) =>
  expect(toolBlock(name, input, '/home/ana/tide')).toMatchObject({ name, summary, input }),
)
