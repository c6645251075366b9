import { pageWords } from './page-words.ts'

// Whichever way a post has left a page, its platform says so there.

const SUCCESS = /^(内容|作品|视频|笔记|稿件)?(发布|发表|投稿|投递)成功([!！,，。].*)?$/
const EVERY = 1000

const count = () =>
  pageWords()
    .split('\n')
    .filter(line => SUCCESS.test(line.trim())).length

/** Tells through the console of every such notice that comes up. Installed once in a document. */
export function watchSuccess({ line }: { line: string }): void {
  let known = 0
  setInterval(() => {
    const seen = count()
    if (seen > known) console.info(line)
    known = seen
  }, EVERY)
}
