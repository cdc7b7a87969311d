import { publish } from '../publish.ts';
import * as operations from '../utilities/format-utils.ts';

publish('OrvanFormatUtils', { ...operations });
