# Writes a run's report, in the form that the runners of Node.js have.

import json
import os
import sys
import time


class Report:
    def __init__(self, tool, version):
        # The names are in the order in which the programs ran.
        name = '%d-%d-%s.json' % (time.time() * 1000, os.getpid(), tool)
        # Tests may start runners of their own: what they find is no result of the product's.
        self.folder = os.environ.pop('PLOVIN_REPORTS')
        self.path = os.path.join(self.folder, name)
        self.files = {}
        self.content = {'tool': tool, 'version': version, 'args': sys.argv[1:], 'errors': [], 'isDone': False}
        self.content['cwd'] = os.getcwd()
        # A run that is killed has left this.
        self.write()

    def file(self, name):
        new = {'name': name, 'status': 'passed', 'message': '', 'assertionResults': []}
        return self.files.setdefault(name, new)

    def add(self, file, name, status, message=None, line=None):
        of = self.file(file)
        if status == 'failed':
            of['status'] = 'failed'
        of['assertionResults'].append({
            'fullName': name,
            'status': status,
            'failureMessages': [message] if message else [],
            'location': {'line': line} if line else None,
        })

    def broken(self, file, message):
        self.file(file).update(status='failed', message=message)

    def end(self, **more):
        self.content.update({'isDone': True}, **more)
        self.write()
        os.environ['PLOVIN_REPORTS'] = self.folder

    def write(self):
        with open(self.path, 'w') as out:
            json.dump(dict(self.content, testResults=list(self.files.values())), out)
