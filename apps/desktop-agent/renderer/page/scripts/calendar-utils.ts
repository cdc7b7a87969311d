import * as operations from '../calendar-utils.ts';
import { publish } from '../publish.ts';

publish('OrvanCalendarUtils', { ...operations });
