/** What goes wrong next, for tests to set. Each fault happens once, to the first call or job that meets it. */
export const faults = {
  /** A result arrives without its second half. */
  cutDownload: false,
  /** A result is told with the digest of another. */
  wrongDigest: false,
  /** A job stays "running" for ever. */
  neverEnds: false,
  /** A job ends without a result. */
  fails: false,
  /** A request is accepted and worked on, but its answer gets lost. */
  lostAnswer: false,
  /** A job ends well, and what it has made is of no use. */
  makesJunk: false,
  /** A request is worked on, and its answer holds nothing. */
  saysNothing: false,
  /** A request is worked on, and answered with a page for a browser. */
  showsPage: false,

  // How the language model writes its next answer.
  /** In a code fence. */
  fenced: false,
  /** Behind its thoughts. */
  thinking: false,
  /** No further than half of it. */
  cutShort: false,
  /** In words instead of JSON. */
  prose: false,
  /** With JSON of another shape. */
  apology: false,
  /** With nothing at all. */
  silent: false,
  /** With a title that is longer than was asked for. */
  longTitle: false,

  // How it designs the next graphics.
  /** They never come to an end. */
  artworkLoops: false,
  /** They ask for something outside. */
  artworkReaches: false,
  /** Two texts lie on each other. */
  artworkCollides: false,
  /** Only the first half arrives. */
  artworkIsCut: false,
  /** It isn't JSON. */
  artworkIsBroken: false,
  /** The next repair changes nothing. */
  artworkStaysWrong: false,
}

export function meets(fault: keyof typeof faults): boolean {
  const now = faults[fault]
  faults[fault] = false
  return now
}
