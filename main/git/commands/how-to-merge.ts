/**
 * Tells how somebody who knows little git merges `other` into a branch and resolves the conflicts. It follows on a
 * sentence that asks them to, and names the folder. With "--autostash", git puts their uncommitted changes back behind
 * the merge: "commit -a" would have them in it, where no approval shows them. Without "--no-edit", git opens an editor
 * where nothing conflicts.
 */
export const howToMerge = (other: string, branch: string, options = '--no-edit --autostash'): string =>
  `For that, run “git switch ${branch}” and “git merge ${options} ${other}” there, put right the lines that git marks in the files, and run “git commit -a --no-edit”.`
