import { openLatest, startNotifications } from '../jobs/finished-searches.ts';
import { requestChat } from '../jobs/request-chat.ts';
import { collect, collectExperience } from '../jobs/resume-questions.ts';
import { configureSchedule } from '../jobs/schedule-question.ts';
import { publish } from '../publish.ts';

publish('OrvanResumeInput', {
  requestChat,
  collect,
  collectExperience,
  configureSchedule,
  openLatest,
  startNotifications,
});
