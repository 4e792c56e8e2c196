/**
 * Tells how somebody who knows little git merges `other` into a branch and resolves the conflicts. It follows on a sentence that
 * asks them to, and names the folder.
 */
export const howToMerge = (other: string, branch: string): string =>
  `For that, run “git switch ${branch}” and “git merge ${other}” there, put right the lines that git marks in the files, and run “git commit -a --no-edit”.`
