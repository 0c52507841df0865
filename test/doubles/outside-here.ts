// For starting the whole application with the stand-ins in `TARVO_TEST_OUTSIDE`: `node --import
// ./test/doubles/outside-here.ts src/shell/main.ts`.

import { openOutside } from './outside.ts';

openOutside(JSON.parse(process.env.TARVO_TEST_OUTSIDE ?? '{"port":0,"names":[]}'));
