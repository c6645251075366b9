// The whole page over the stand-in back end: `tsx dev/build/build-page.ts test/page/whole-page.ts` for a browser.
import './in-page.ts'
import '../../src/page/main.ts'
