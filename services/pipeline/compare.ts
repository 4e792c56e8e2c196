// What has changed between two versions of a file, line by line.

import { createTwoFilesPatch, FILE_HEADERS_ONLY } from 'diff'

const COMPARING_MS = 3000

/** Texts that have too little in common are shown as taken out and put in whole. */
export function compare(fileName: string, before: string, after: string): string {
  const options = { headerOptions: FILE_HEADERS_ONLY, timeout: COMPARING_MS }
  return (
    createTwoFilesPatch(fileName, fileName, before, after, undefined, undefined, options) ??
    replacedWhole(fileName, before, after)
  )
}

function replacedWhole(fileName: string, before: string, after: string): string {
  const old = before.split('\n')
  const fresh = after.split('\n')
  return [
    `--- ${fileName}`,
    `+++ ${fileName}`,
    `@@ -1,${old.length} +1,${fresh.length} @@`,
    ...old.map(line => `-${line}`),
    ...fresh.map(line => `+${line}`),
    '',
  ].join('\n')
}
