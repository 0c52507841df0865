// For a whole application that is to reach the stand-ins which `TARVO_TEST_OUTSIDE` names:
// `node --import ./test/doubles/outside-here.ts src/shell/main.ts`.

import { openOutside } from './outside.ts';

openOutside(JSON.parse(process.env.TARVO_TEST_OUTSIDE ?? '{"port":0,"names":[]}'));
