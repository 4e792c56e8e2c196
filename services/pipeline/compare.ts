// What has changed between two versions of a file, line by line.

import { createTwoFilesPatch, FILE_HEADERS_ONLY } from 'diff'

/** Comparing texts that have little in common takes very long. After so long it is given up. */
const MOST_COMPARING_MS = 3000

/** Answers the changes as a patch. Texts that have too little in common are shown as removed and added as a whole. */
export function compare(fileName: string, oldText: string, newText: string): string {
  const options = { headerOptions: FILE_HEADERS_ONLY, timeout: MOST_COMPARING_MS }
  const patch = createTwoFilesPatch(fileName, fileName, oldText, newText, undefined, undefined, options)
  return patch ?? patchOfWhole(fileName, oldText, newText)
}

function patchOfWhole(fileName: string, oldText: string, newText: string): string {
  const oldLines = oldText.split('\n')
  const newLines = newText.split('\n')
  return [
    `--- ${fileName}`,
    `+++ ${fileName}`,
    `@@ -1,${oldLines.length} +1,${newLines.length} @@`,
    ...oldLines.map(line => `-${line}`),
    ...newLines.map(line => `+${line}`),
    '',
  ].join('\n')
}
