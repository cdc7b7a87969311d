import * as operations from '../format-utils.ts';
import { publish } from '../publish.ts';

publish('OrvanFormatUtils', { ...operations });
