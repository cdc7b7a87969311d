/**
 * Holds texts, limits and scores for suggestions on the home screen, in the browser assistant and
 * after a Chrome import. It is all plain data: placeholders such as {{host}} stand in the texts
 * literally, and whoever shows a text has to fill them in. Some commands occur both here and in
 * chromeImport as separate copies, so a new wording has to be made twice. Template scores fall in
 * steps of 10, the size of chromeScoreBoost: adding the boost once to 80 gives 90, a tie with the
 * next template and not a lead.
 */
export const homeSuggestions = {
  actionLimit: 4,
  shortcutLimit: 8,
  chromeScoreBoost: 10,
  activityLookbackLimit: 200,
  shortcutGroups: [{ canonicalDomain: 'mail.google.com', domains: ['gmail.com'] }],
  templates: [
    {
      signal: 'calendar',
      state: 'available',
      type: 'action',
      label: 'Next meeting',
      title: 'See your next meeting',
      detail: 'Who is coming and when it starts',
      command: 'What is my next meeting?',
      score: 90,
    },
    {
      signal: 'gmail',
      state: 'available',
      type: 'action',
      label: 'New email',
      title: 'Catch up on email',
      detail: 'What needs your answer today',
      command: 'Which of today’s emails need my answer?',
      score: 80,
    },
    {
      signal: 'jira',
      state: 'available',
      type: 'action',
      label: 'Sprint',
      title: 'Check the sprint',
      detail: 'What moved since yesterday',
      command: 'What happened in our sprint yesterday?',
      score: 70,
    },
    {
      signal: 'gmail',
      state: 'needs_setup',
      type: 'setup',
      label: 'Connect Gmail',
      title: 'Finish connecting Gmail',
      detail: 'Then you can ask about your email',
      command: 'Connect Gmail',
      score: 60,
    },
  ],
};

/**
 * The space at the start of titleContext matters, because prompts write {{titleContext}} straight
 * after a word: with the title “Tea”, the first generic prompt becomes “Summarize this page
 * (“Tea”).”, and with nothing filled in it still closes up to “Summarize this page.” In the same
 * way unknownHost has to read well after “on this page from”. A home entry with a `response`
 * brings its answer along, while the others have only a prompt. In `rules`, pathPrefix is
 * optional: the youtube.com rule is narrowed to /watch, the other two name no path.
 */
export const browserAssistantSuggestions = {
  contentPageRules: [
    { domain: 'medium.com', includeSubdomains: true, pathPrefix: '/' },
    { domain: 'wordpress.com', includeSubdomains: true, pathPrefix: '/' },
  ],
  limit: 4,
  workflowLimit: 2,
  order: ['application', 'workflows', 'page'],
  home: [
    { label: 'Plan my day', prompt: 'What is on my calendar today, and what should I prepare?' },
    { label: 'Catch up on the news', prompt: 'What are the main news stories today?' },
    {
      label: 'What can you do?',
      prompt: 'What can you do?',
      response: {
        kind: 'fixed',
        markdown:
          '{{BRAND_NAME}} works in the browser for you. Ask about the page you are looking at, let it fill forms, ' +
          'or give it a task and watch. It asks before it sends, buys or changes anything.',
      },
    },
  ],
  generic: [
    { label: 'Summarize this page', prompt: 'Summarize this page{{titleContext}}.' },
    { label: 'Key facts', prompt: 'What are the most important facts on this page from {{host}}?' },
    { label: 'Explain simply', prompt: 'Explain this page{{titleContext}} in simple words.' },
  ],
  unknownHost: 'this site',
  titleContext: ' (“{{title}}”)',
  form: { label: 'Fill this form', prompt: 'Fill in this form with what you know about me.' },
  application: {
    label: 'Fill this application',
    prompt: 'Fill in this job application from my saved résumé. Don’t send it.',
    uploadLabel: 'Add your résumé to fill this in',
  },
  rules: [
    {
      domain: 'github.com',
      includeSubdomains: false,
      suggestions: [
        { label: 'What is this project?', prompt: 'What does this project do, and who is it for?' },
        { label: 'What changed?', prompt: 'What changed here recently?' },
      ],
    },
    {
      domain: 'youtube.com',
      includeSubdomains: true,
      pathPrefix: '/watch',
      suggestions: [{ label: 'Summarize this video', prompt: 'What is this video{{titleContext}} about?' }],
    },
    {
      domain: 'wikipedia.org',
      includeSubdomains: true,
      suggestions: [
        { label: 'In short', prompt: 'Give me this article{{titleContext}} in five sentences.' },
        { label: 'Test me', prompt: 'Ask me three questions about this article.' },
      ],
    },
  ],
};

/**
 * Categories are lower case because they land in the middle of summaryTemplate. The separators
 * cover lists of different length: two categories read “email and meetings”, three read “email,
 * meetings and software”, and primaryCategoryLimit allows no more than three. The two
 * topDomainLimit values are separate settings, 10 for onboarding and 40 for ranking. The same
 * domain can also be matched differently by each rule list: github.com includes its subdomains in
 * categoryRules but not in domainRules. A template of type shortcut carries the url to open, one
 * of type action only a command.
 */
export const chromeImport = {
  onboarding: {
    pinnedApps: 5,
    primaryCategoryLimit: 3,
    topDomainLimit: 10,
    summaryTemplate: 'You use the web mostly for {{categories}}. {{BRAND_NAME}} can help with that.',
    emptySummary: '{{BRAND_NAME}} is ready when you are.',
    listSeparator: ', ',
    pairSeparator: ' and ',
    lastSeparator: ' and ',
    categoryRules: [
      { domain: 'mail.google.com', includeSubdomains: false, category: 'email' },
      { domain: 'calendar.google.com', includeSubdomains: false, category: 'meetings' },
      { domain: 'github.com', includeSubdomains: true, category: 'software' },
      { domain: 'atlassian.net', includeSubdomains: true, category: 'projects' },
      { domain: 'youtube.com', includeSubdomains: true, category: 'videos' },
      { domain: 'linkedin.com', includeSubdomains: true, category: 'work contacts' },
    ],
  },
  ranking: { bookmarkWeight: 3, maxVisitWeight: 50, topDomainLimit: 40 },
  suggestionLimit: 8,
  domainRules: [
    {
      domain: 'mail.google.com',
      includeSubdomains: false,
      template: {
        type: 'action',
        label: 'Email',
        title: 'Catch up on email',
        command: 'Which of today’s emails need my answer?',
      },
    },
    {
      domain: 'github.com',
      includeSubdomains: false,
      template: {
        type: 'shortcut',
        label: 'GitHub',
        title: 'Open GitHub',
        command: 'Open GitHub',
        url: 'https://github.com/',
      },
    },
  ],
  companionGroups: [
    {
      domains: ['mail.google.com'],
      suggestions: [
        {
          type: 'action',
          label: 'Meetings',
          title: 'See your next meeting',
          command: 'What is my next meeting?',
          domain: 'calendar.google.com',
          score: 20,
        },
      ],
    },
  ],
};
