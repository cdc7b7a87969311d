import { publish } from '../publish.ts';
import * as operations from '../utilities/calendar-utils.ts';

publish('OrvanCalendarUtils', { ...operations });
