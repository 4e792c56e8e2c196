// What people call a version that went out: by the number of its release, where that tells it from the others.

export interface NamedRelease {
  version: string
  /** The number that its release notes give it. Null: it has none. */
  called: string | null
  result: string
}

/** Whether another version went out under this number. A release that has failed leaves its number to the mended version. */
export const isNumberOfAnother = (
  releases: readonly NamedRelease[],
  number: string | null,
  version: string,
): boolean =>
  releases.some(
    ({ called, result, version: other }) =>
      called === number && other !== version && (result === 'succeeded' || result === 'rolled_back'),
  )

export function releaseName(releases: readonly NamedRelease[], version: string): string {
  const number = releases.find(release => release.version === version && release.called)?.called
  return number && !isNumberOfAnother(releases, number, version) ? number : version
}
