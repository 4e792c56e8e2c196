# A plugin of pytest that prints nothing, and reports what ran.

import os

import pytest
from plovin_report import Report

PASSED = 0
FAILED = 1
NO_TESTS = 5


def pytest_configure(config):
    # Workers tell the process that has started them.
    is_first = 'PLOVIN_REPORTS' in os.environ and not hasattr(config, 'workerinput')
    if is_first and not config.option.collectonly:
        # Settings may have it stop at the first that fails.
        config.option.maxfail = 0
        config.pluginmanager.register(Listener(str(config.rootdir)), 'plovin_listener')


def name_of(test):
    return ' › '.join(test.nodeid.split('::')[1:])


class Listener:
    def __init__(self, root):
        self.root = root
        self.run = Report('pytest', pytest.__version__)
        self.has_failed = False
        self.finished = set()

    def place(self, node):
        return os.path.join(self.root, node.split('::')[0])

    def pytest_runtest_logreport(self, report):
        # What comes before and after a test counts only where it goes wrong.
        if report.when != 'call' and report.outcome == 'passed':
            return
        file = self.place(report.nodeid)
        status = 'pending' if report.outcome == 'skipped' else report.outcome
        self.has_failed = self.has_failed or status == 'failed'
        name = name_of(report)
        message, line = None, None
        if status == 'failed':
            crash = getattr(report.longrepr, 'reprcrash', None)
            message = crash.message if crash else str(report.longrepr)
            is_there = crash and os.path.abspath(crash.path) == os.path.abspath(file)
            line = crash.lineno if is_there else (report.location[1] or 0) + 1
        self.run.add(file, name, status, message, line)

    def pytest_runtest_logfinish(self, nodeid):
        self.finished.add(nodeid)

    def pytest_collectreport(self, report):
        if report.failed:
            self.has_failed = True
            self.run.broken(self.place(report.nodeid), str(report.longrepr))

    @pytest.hookimpl(trylast=True)
    def pytest_sessionfinish(self, session, exitstatus):
        # A path that isn't there, or an error of its own, keeps it from its tests, whatever else has passed.
        is_done = self.has_failed or exitstatus in (PASSED, FAILED, NO_TESTS)
        # What is tested may end the run, as if all were well.
        for item in [] if self.has_failed else session.items:
            if item.nodeid not in self.finished:
                self.run.add(self.place(item.nodeid), name_of(item), 'lost')
        self.run.end(isDone=is_done, code=int(exitstatus))
